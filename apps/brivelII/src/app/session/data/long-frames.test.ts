/*
 * Checks that long messages survive being split and joined, and that the parts stay short.
 */
import { expect, it } from 'vitest';
import { FrameJoiner, splitFrame } from './long-frames';

const rows = (count: number) =>
  Array.from({ length: count }, (_, id) => ({ id, name: `Zoë "${id}"`, tags: [1, [id]] }));

it.each([
  ['lists beside other fields', { method: 'r_sync', responseData: { time: 7, rows: rows(9000), gone: [3] } }],
  ['a list alone', { method: 'r_sync', responseData: rows(9000), metadata: { uuid: 'a' } }],
  ['a push', { method: 'b_sync', broadcastData: { rows: rows(5000), none: null }, club: 'tern' }],
  ['no list at all', { method: 'r_page', responseData: 'x'.repeat(99), responseMessage: 'Ok' }],
])('splits and restores %s', (_, frame) => {
  // One joiner reads both messages, so rows left over from the first would show up in the second.
  const reader = new FrameJoiner();
  const other = { method: 'r_other', responseData: { rows: rows(2) } };
  for (const sent of [frame, other]) {
    const read = splitFrame(JSON.stringify(sent))?.map((part) => reader.addPart(structuredClone(part)));
    // `pop` takes the last result away, so the next line sees only the earlier ones, which must be
    // undefined.
    expect(read?.pop()).toEqual(sent);
    expect(read?.filter(Boolean)).toEqual([]);
  }
});

it('splits a long list into short parts', () => {
  const parts = splitFrame(JSON.stringify({ responseData: { rows: rows(9000) } })) ?? [];
  expect(parts.length).toBeGreaterThan(4);
  // The limit is above the 100,000 characters of a part, because the quotes in `rows` are escaped
  // again here.
  expect(Math.max(...parts.map((part) => JSON.stringify(part).length))).toBeLessThan(150_000);
});

it('does not split text that isn’t a JSON object', () => {
  expect(['Error in r_sync', '[1]', '7'].map(splitFrame)).toEqual([undefined, undefined, undefined]);
});
