/*
 * Calls `transform` directly on plain pipe objects, so no Angular test setup is needed.
 */
import { expect, it } from 'vitest';
import { AppVersionsPipe } from './app-versions.pipe';
import { MatchingTokenClassesPipe } from './matching-token-classes.pipe';

// The trailing space in the last two results belongs to the output, because the pipe adds a space
// behind each class it appends.
it.each([
  [[], ''],
  [['Waiting'], ''],
  [['smith', 'hull'], 'allphrases'],
  [['Waiting', 'smith'], 'lastIsPhrase '],
  [['Waiting', 'smith', 'hull'], 'lastIsPhrase secondLastIsPhrase '],
])('returns the classes for %j', (tokens, classes) => {
  expect(new MatchingTokenClassesPipe().transform(tokens)).toBe(classes);
});

it('shows each version in its own element, and escapes it', () => {
  const versions = { iPhone: '3.1.0', 'Pixel 8': '<b>1.0' };
  expect(new AppVersionsPipe().transform(versions)).toBe(
    '<span>iOS: 3.1.0</span><span>Drd: &lt;b&gt;1.0</span>',
  );
});
