// Calls the stand-in model server through the providers' own clients, and prints their answers as
// JSON. This shows that the stand-in speaks the providers' protocols.

import Anthropic from '@anthropic-ai/sdk';
import { WatsonXAI } from '@ibm-cloud/watsonx-ai';
import { IamAuthenticator } from '@ibm-cloud/watsonx-ai/authentication/index.js';
import OpenAI from 'openai';

const url = process.argv[2];
const user = { role: 'user', content: 'Who is Ada?' };
const answers = {};

const openai = new OpenAI({ baseURL: url, apiKey: 'key-1' });
const chat = await openai.chat.completions.create({ model: 'm', messages: [user] });
answers.openai = chat.choices[0].message.content;
const embeddings = await openai.embeddings.create(
  { model: 'm', input: ['a', 'b'], encoding_format: 'float' });
answers.dimensions = embeddings.data.map((item) => item.embedding.length);

answers.responses = '';
const events = await openai.responses.create({
  model: 'm', instructions: 'Be brief.', stream: true, store: false,
  input: [{ role: 'user', content: [{ type: 'input_text', text: user.content }] }] });
for await (const event of events) {
  if (event.type === 'response.output_text.delta') answers.responses += event.delta;
}

const anthropic = new Anthropic({ baseURL: url, authToken: 'key-1', apiKey: null });
const message = await anthropic.messages.create(
  { model: 'm', max_tokens: 100, messages: [user] });
answers.anthropic = message.content[0].text;

const watsonx = WatsonXAI.newInstance({
  version: '2024-05-31', serviceUrl: url,
  authenticator: new IamAuthenticator({ apikey: 'key-1', url }) });
const text = await watsonx.textChat({ modelId: 'm', projectId: 'p', messages: [user] });
answers.watsonx = text.result.choices[0].message.content;

console.log(JSON.stringify(answers));
