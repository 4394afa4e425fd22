#!/usr/bin/python3 -B
"""Makes the tiny models that the tests load, and asks other programs what is right for them: ids of
the tokenizers library, states of PyTorch. The tests need none of these tools.

    apt-get install python3-torch python3-sentencepiece nodejs npm
    npm install --prefix /tmp/reference tokenizers@0.23.2
    (cd /tmp/reference && PATH_TO/make_models.py)

All weights can be written as F16 and as BF16 without a loss, so one result holds for all three
types.
"""

import base64
import io
import json
import os
import subprocess

import numpy
import sentencepiece
import torch

HERE = os.path.dirname(os.path.abspath(__file__))
WIDTH, HEADS, LAYERS, INNER, POSITIONS = 32, 4, 2, 64, 40

SENTENCES = """Ada Lovelace wrote the first program for a machine that was never built.
The engine weaves algebraic patterns just as the loom weaves flowers and leaves.
Grace found a moth in the relay and taped it into the log book.
Where does Ada live now? She moved from London to Paris in the spring of 1843.
The cat sat on the warm stove; the dog slept under the kitchen table.
Züge fahren über die Brücke, naïve café résumé, São Paulo, Ærøskøbing.
Привет, как дела? Сегодня хорошая погода. 東京は日本の首都です。 我喜欢喝茶。""".splitlines()

TEXTS = [
    "", "Where does Ada live?", "the cat sat on the unbelievable stove", "  runs \t of\n\n blanks  ",
    "Crème Brûlée, naïve café, ÅNGSTRÖM, İstanbul, e\u0301te\u0301", "東京は日本の首都です and 我喜欢",
    "emoji 😀 👩\u200d👩\u200d👧 🇫🇷 x", "control \x01\x7f\u200b\ufeff\u00ad\u2028 \u0378 \ue000 \u0085 end",
    "Ｆｕｌｌ ｗｉｄｔｈ １２３", "ligatures ﬁne ﬂow ﬀ Ǆ ½ ™ ㎏", "a" * 100, "a" * 101,
    "a [SEP] b[MASK]c </s> d <mask>  e [sep]", "it's 3.14$ + 2% = «quoted» — “dash”…",
    "\U0002b830 \U0002b930 \u3400 가 각 हिन्दी ไทย ß ẞ Σας", "▁ mark ▁▁ x", " leading", "\u00a0\u3000wide blanks\u3000",
    "the cat sat on the warm stove and the dog slept under the kitchen table " * 4,
]
LONG = "where does the cat live now " * 9
PAIRS = [*(("Where does Ada live?", answer) for answer in
           ("She moved to Paris.", "The cat sat on the table.", "London, in the spring")),
         ("", ""), ("cat", ""), ("the cat", LONG),
         (LONG, "the cat"), (LONG, LONG[:60]), (LONG[:70], LONG), ("a [SEP] b", "the dog")]

SEP, CLS = ["[SEP]", 3], ["[CLS]", 2]
END, BEGIN = ["</s>", 2], ["<s>", 0]


def meta(**options):
    return {"type": "Metaspace", "replacement": "▁", **options}


def bert(**options):
    return {"type": "BertNormalizer", "clean_text": True, "handle_chinese_chars": True,
            "strip_accents": None, "lowercase": True, **options}


def sequence(name, *steps):
    return {"type": "Sequence", name: list(steps)}


def replace(kind, pattern, content):
    return {"type": "Replace", "pattern": {kind: pattern}, "content": content}


# Other parts for the same tokenizers. Each takes all the texts.
VARIANTS = {
    "bert": [
        {},
        {"normalizer": bert(lowercase=False), "post_processor": {"type": "BertProcessing", "sep": SEP,
                                                                "cls": CLS}},
        {"normalizer": bert(strip_accents=False, clean_text=False, handle_chinese_chars=False)},
        {"normalizer": sequence("normalizers", *({"type": name} for name in
                                                 ("NFKD", "StripAccents", "Lowercase"))),
         "pre_tokenizer": sequence("pretokenizers", {"type": "WhitespaceSplit"},
                                   {"type": "BertPreTokenizer"})},
    ],
    "xlm-roberta": [
        {},
        {"normalizer": sequence("normalizers", {"type": "NFKC"}, replace("Regex", " {2,}", " "),
                                {"type": "Strip", "strip_left": False, "strip_right": True}),
         "pre_tokenizer": sequence("pretokenizers", {"type": "WhitespaceSplit"},
                                   meta(add_prefix_space=True)),
         "post_processor": {"type": "RobertaProcessing", "sep": END, "cls": BEGIN,
                            "trim_offsets": True, "add_prefix_space": True}},
        {"normalizer": sequence("normalizers", {"type": "NFC"}, replace("String", "the", "a "),
                                {"type": "Strip", "strip_left": True, "strip_right": False}),
         "pre_tokenizer": meta(prepend_scheme="first", split=True)},
        {"normalizer": {"type": "NFD"}, "pre_tokenizer": meta(prepend_scheme="never", split=False)},
    ],
}


def added(token, id, **options):
    return {"id": id, "content": token, "single_word": False, "lstrip": False, "rstrip": False,
            "normalized": False, "special": True, **options}


def template(begin, end, roberta):
    token = lambda name, type=0: {"SpecialToken": {"id": name, "type_id": type}}
    text = lambda name, type=0: {"Sequence": {"id": name, "type_id": type}}
    (begin, begin_id), (end, end_id) = begin, end
    second = 0 if roberta else 1
    return {"type": "TemplateProcessing", "single": [token(begin), text("A"), token(end)],
            "pair": [token(begin), text("A"), token(end)] + [token(end)] * roberta
                    + [text("B", second), token(end, second)],
            "special_tokens": {name: {"id": name, "ids": [id], "tokens": [name]}
                               for name, id in ((begin, begin_id), (end, end_id))}}


def bert_tokenizer():
    letters = sorted({letter for text in SENTENCES for letter in text.lower() if letter > " "})
    words = sorted({word for text in SENTENCES[:5] for word in text.lower().split()
                    if word.isalpha()})
    endings = ["un", "##believ", "##able", "##ing", "##s", "##ed", "e", "caf", "##fe", "nai", "##ve"]
    pieces = ["[PAD]", "[UNK]", "[CLS]", "[SEP]", "[MASK]", *letters, *("##" + one for one in letters),
              *words, *endings]
    vocab = {piece: id for id, piece in enumerate(dict.fromkeys(pieces))}
    return {"version": "1.0", "truncation": None, "padding": None,
            "added_tokens": [added(name, id) for id, name in enumerate(pieces[:5])],
            "normalizer": bert(), "pre_tokenizer": {"type": "BertPreTokenizer"},
            "post_processor": template(CLS, SEP, False), "decoder": None,
            "model": {"type": "WordPiece", "unk_token": "[UNK]", "continuing_subword_prefix": "##",
                      "max_input_chars_per_word": 100, "vocab": vocab}}


def fields(message):
    """Of a protocol buffer, as pairs of number and value."""
    at = 0

    def number():
        nonlocal at
        value = shift = 0
        while True:
            byte = message[at]
            at += 1
            value |= (byte & 127) << shift
            shift += 7
            if byte < 128:
                return value

    while at < len(message):
        tag = number()
        size = {0: None, 1: 8, 5: 4}[tag & 7] if tag & 7 != 2 else number()
        if size is None:
            yield tag >> 3, number()
        else:
            yield tag >> 3, message[at:at + size]
            at += size


def roberta_tokenizer():
    model = io.BytesIO()
    sentencepiece.SentencePieceTrainer.train(
        sentence_iterator=iter(SENTENCES * 3), model_writer=model, vocab_size=220,
        hard_vocab_limit=False, character_coverage=1.0, minloglevel=2, num_threads=1)
    trained = sentencepiece.SentencePieceProcessor(model_proto=model.getvalue())
    normalizer = dict(fields(dict(fields(model.getvalue()))[3]))
    vocab = [["<s>", 0.0], ["<pad>", 0.0], ["</s>", 0.0], ["<unk>", 0.0]]
    vocab += [[trained.id_to_piece(id), round(trained.get_score(id), 4)]
              for id in range(3, trained.get_piece_size())]
    vocab.append(["<mask>", 0.0])
    names = ["<s>", "<pad>", "</s>", "<unk>"]
    return {"version": "1.0", "truncation": None, "padding": None,
            "added_tokens": [added(name, id) for id, name in enumerate(names)]
                            + [added("<mask>", len(vocab) - 1, lstrip=True)],
            "normalizer": {"type": "Precompiled",
                           "precompiled_charsmap": base64.b64encode(normalizer[2]).decode()},
            "pre_tokenizer": sequence("pretokenizers", {"type": "WhitespaceSplit"},
                                      meta(prepend_scheme="always", split=True)),
            "post_processor": template(BEGIN, END, True),
            "decoder": None,
            "model": {"type": "Unigram", "unk_id": 3, "vocab": vocab, "byte_fallback": False}}


class Weights:
    def __init__(self, seed):
        self.random = numpy.random.default_rng(seed)
        self.tensors = {}

    def make(self, name, *shape, spread=0.2, middle=0.0):
        values = middle + spread * self.random.standard_normal(shape)
        exact = torch.tensor(numpy.round(values * 1024) / 1024).to(torch.bfloat16).float()
        self.tensors[name] = exact
        return exact

    def linear(self, name, outputs, inputs):
        return self.make(name + ".weight", outputs, inputs), self.make(name + ".bias", outputs)

    def norm(self, name, old):
        weight, bias = ("gamma", "beta") if old else ("weight", "bias")
        return (self.make(f"{name}.{weight}", WIDTH, middle=1),
                self.make(f"{name}.{bias}", WIDTH))

    def write(self, path, kind):
        header, data = {"__metadata__": {"format": "pt"}}, b""
        types = {"F32": torch.float32, "F16": torch.float16, "BF16": torch.bfloat16}
        parts = {name: (kind, values.shape, values.to(types[kind])) for name, values
                 in self.tensors.items()}
        # No layer needs it, but files have it.
        parts["embeddings.position_ids"] = "I64", (1, POSITIONS), torch.arange(POSITIONS)
        for name, (dtype, shape, values) in parts.items():
            if dtype == "BF16":
                values = values.view(torch.int16)
            content = values.numpy().tobytes()
            header[name] = {"dtype": dtype, "shape": list(shape),
                            "data_offsets": [len(data), len(data) + len(content)]}
            data += content
        text = json.dumps(header, separators=(",", ":")).encode()
        text += b" " * (-len(text) % 8)
        with open(path, "wb") as file:
            file.write(len(text).to_bytes(8, "little") + text + data)


class Model:
    """Made of PyTorch's own encoder layers."""

    def __init__(self, seed, words, is_roberta):
        self.weights = weights = Weights(seed)
        self.is_roberta = is_roberta
        self.epsilon = 1e-5 if is_roberta else 1e-12
        prefix = "roberta." if is_roberta else "bert."
        old = not is_roberta  # names of layer norms
        self.first = 2 if is_roberta else 0
        at = prefix + "embeddings."
        self.words = weights.make(at + "word_embeddings.weight", words, WIDTH, spread=1)
        self.places = weights.make(at + "position_embeddings.weight", POSITIONS + self.first, WIDTH,
                                   spread=0.5)
        self.types = weights.make(at + "token_type_embeddings.weight", 1 if is_roberta else 2, WIDTH,
                                  spread=0.5)
        self.norm = weights.norm(at + "LayerNorm", old)
        self.layers = [self.layer(f"{prefix}encoder.layer.{i}.", old) for i in range(LAYERS)]
        dense, output = (("classifier.dense", "classifier.out_proj") if is_roberta
                         else ("bert.pooler.dense", "classifier"))
        self.dense = weights.linear(dense, WIDTH, WIDTH)
        self.output = weights.linear(output, 1, WIDTH)

    def layer(self, name, old):
        layer = torch.nn.TransformerEncoderLayer(
            WIDTH, HEADS, INNER, dropout=0, activation="gelu", layer_norm_eps=self.epsilon,
            batch_first=True)
        parts = [self.weights.linear(f"{name}attention.self.{part}", WIDTH, WIDTH)
                 for part in ("query", "key", "value")]
        state = {"self_attn.in_proj_weight": torch.cat([weight for weight, _ in parts]),
                 "self_attn.in_proj_bias": torch.cat([bias for _, bias in parts])}
        for theirs, pair in {
                "self_attn.out_proj": self.weights.linear(name + "attention.output.dense", WIDTH, WIDTH),
                "norm1": self.weights.norm(name + "attention.output.LayerNorm", old),
                "linear1": self.weights.linear(name + "intermediate.dense", INNER, WIDTH),
                "linear2": self.weights.linear(name + "output.dense", WIDTH, INNER),
                "norm2": self.weights.norm(name + "output.LayerNorm", old)}.items():
            state[theirs + ".weight"], state[theirs + ".bias"] = pair
        layer.load_state_dict(state)
        return layer.eval()

    def states(self, ids, types):
        kinds = torch.tensor([0] * len(ids) if self.is_roberta else types)
        places = torch.arange(len(ids)) + self.first
        states = self.words[torch.tensor(ids)] + self.places[places] + self.types[kinds]
        states = torch.nn.functional.layer_norm(states, (WIDTH,), *self.norm, self.epsilon)[None]
        for layer in self.layers:
            states = layer(states)
        return states[0]

    def embed(self, ids, types):
        return torch.nn.functional.normalize(self.states(ids, types).mean(0), dim=0).tolist()

    def score(self, ids, types):
        inner = torch.tanh(torch.nn.functional.linear(self.states(ids, types)[0], *self.dense))
        return torch.sigmoid(torch.nn.functional.linear(inner, *self.output)).item()

    def config(self):
        return {"model_type": "xlm-roberta" if self.is_roberta else "bert", "hidden_act": "gelu",
                "vocab_size": len(self.words), "hidden_size": WIDTH, "num_attention_heads": HEADS,
                "num_hidden_layers": LAYERS, "intermediate_size": INNER,
                "max_position_embeddings": len(self.places), "type_vocab_size": len(self.types),
                "layer_norm_eps": self.epsilon, "pad_token_id": self.first // 2}


def dump(path, value):
    with open(path, "w") as file:
        json.dump(value, file, ensure_ascii=True, separators=(",", ":"))
        file.write("\n")


def encode(cases):
    done = subprocess.run(["node", f"{HERE}/encode.mjs"], input=json.dumps(cases).encode(),
                          stdout=subprocess.PIPE, check=True)
    return json.loads(done.stdout)


def make(name, seed, tokenizer, words):
    folder = f"{HERE}/{name}"
    os.makedirs(folder, exist_ok=True)
    model = Model(seed, words, name == "xlm-roberta")
    cases = []
    for variant in VARIANTS[name]:
        cases += [{"variant": variant, "texts": texts} for texts in [[text] for text in TEXTS]
                  + [list(pair) for pair in PAIRS]]
    encoded = encode([{"tokenizer": {**tokenizer, **case["variant"]}, "texts": case["texts"],
                       "limit": POSITIONS} for case in cases])
    with torch.no_grad():
        for case, tokens in zip(cases, encoded):
            case.update(tokens)
            if not case["variant"]:
                is_pair = len(case["texts"]) == 2
                result = (model.score if is_pair else model.embed)(**tokens)
                case["score" if is_pair else "embedding"] = result
    dump(f"{folder}/tokenizer.json", tokenizer)
    dump(f"{folder}/config.json", model.config())
    dump(f"{folder}/expected.json", cases)
    for kind, file in ("F32", "model"), ("F16", "half"), ("BF16", "brain"):
        model.weights.write(f"{folder}/{file}.safetensors", kind)


def main():
    tokenizer = bert_tokenizer()
    make("bert", 1, tokenizer, len(tokenizer["model"]["vocab"]))
    tokenizer = roberta_tokenizer()
    make("xlm-roberta", 2, tokenizer, len(tokenizer["model"]["vocab"]))


main()
