// Prints what the tokenizers library makes of texts: make_models.py gives it a list of
// {tokenizer, texts, limit} on standard input, each with the whole content of a tokenizer.json.

import { readFileSync } from "node:fs";
import { createRequire } from "node:module";

const { Tokenizer } = createRequire(process.cwd() + "/")("tokenizers");

const encode = async ({ tokenizer, texts, limit }) => {
  const reference = Tokenizer.fromString(JSON.stringify(tokenizer));
  reference.disablePadding();
  reference.setTruncation(limit);
  const encoding = await reference.encode(texts[0], texts[1]);
  return { ids: encoding.getIds(), types: encoding.getTypeIds() };
};
console.log(JSON.stringify(await Promise.all(JSON.parse(readFileSync(0)).map(encode))));
