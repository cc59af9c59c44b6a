/*
 * Checks with a table of messages that each comment leaves the text, and that an empty comment,
 * broken JSON or an array gives no card.
 */
import { expect, it } from 'vitest';
import { parseBotAnswer } from './bot-answer';

it.each([
  ['Hello', { text: 'Hello' }],
  [
    'See here <!-- {"heading":"New"} --> <!-- confidence: 0.96 -->',
    { text: 'See here', card: { heading: 'New' }, confidence: 0.96 },
  ],
  ['Nothing more <!--  --> <!-- confidence: 1.0 -->', { text: 'Nothing more', confidence: 1 }],
  ['Broken <!-- {"heading -->', { text: 'Broken' }],
  ['No card <!-- ["heading"] -->', { text: 'No card' }],
])('splits “%s” into text, card and confidence', (message, answer) => {
  expect(parseBotAnswer(message)).toEqual(answer);
});
