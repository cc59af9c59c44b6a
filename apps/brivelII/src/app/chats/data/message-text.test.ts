/*
 * Checks how typed chat text becomes the markup that is sent, how markup is reduced to plain text
 * again, and how a draft is divided or joined around a prepared link.
 */
import { expect, it } from 'vitest';
import {
  escapeTypedText,
  plainText,
  putBeforeDraft,
  replaceItalicsIfNotUrlOrEmail,
  splitDraft,
} from './message-text';

// Italics are applied before bold, and a sign without a partner stays as typed. An address ends at
// `<`, so `_now_` after the `<br>` is formatted again.
it.each([
  ['the *Match* is on _Sunday_', 'the <b>Match</b> is on <i>Sunday</i>'],
  ['_*both*_', '<i><b>both</b></i>'],
  ['an odd * and _ stay', 'an odd * and _ stay'],
  ['https://club.org/a_b_c and b_o_@club.org', 'https://club.org/a_b_c and b_o_@club.org'],
  ['b_o_@fc-köln.de', 'b_o_@fc-köln.de'],
  ['my_club_site.org.uk', 'my_club_site.org.uk'],
  ['www.club.org/team_photo_2026 or club.org/a_b_c', 'www.club.org/team_photo_2026 or club.org/a_b_c'],
  ['club.org/a_b<br>_now_', 'club.org/a_b<br><i>now</i>'],
  ['<a href="x">an _old_ link</a>', '<a href="x">an _old_ link</a>'],
  ['*two\nlines*', '<b>two\nlines</b>'],
  ['<John> & 1 < 2', '&lt;John> & 1 &lt; 2'],
  ['<script>alert(1)</script>', '&lt;script>alert(1)&lt;/script>'],
])('formats %j', (typed, sent) => expect(replaceItalicsIfNotUrlOrEmail(typed)).toBe(sent));

it('returns a message without its markup', () => {
  expect(plainText('<b>Rain</b><br/>&lt;John&gt; &amp; I')).toBe('Rain\n<John> & I');
});

it.each(['<b>5 < 7</b>', 'Tom & Jerry', '&amp; &#39;'])('keeps %j as it was typed', (typed) => {
  // Escaping turns `&amp;` into `&amp;amp;`, so the single decoding in `plainText` gives back what
  // was typed.
  expect(plainText(replaceItalicsIfNotUrlOrEmail(escapeTypedText(typed)))).toBe(typed);
});

it('doesn’t format the hidden comments in a message', () => {
  const answer = 'Tap *Contacts* <!-- {"text":"a *b* c_d_"} -->';
  expect(replaceItalicsIfNotUrlOrEmail(answer)).toBe('Tap <b>Contacts</b> <!-- {"text":"a *b* c_d_"} -->');
});

it('separates a prepared link from the text that was typed after it', () => {
  const link = 'Re: <em>Cup final</em> <a class="internalLink" data-link="report:cup">Open</a>...';
  // The dots after the link belong to the prepared part, and one space after them is dropped.
  expect(splitDraft(`${link} Typo in\nline 2`)).toEqual({
    preparedMessage: link,
    otherText: 'Typo in\nline 2',
  });
  expect(splitDraft(link)).toEqual({ preparedMessage: link, otherText: '' });
  // Without an internal link the pattern doesn't match, and the whole draft counts as typed.
  expect(splitDraft('a <b> c')).toEqual({ preparedMessage: '', otherText: 'a <b> c' });
});

it('keeps the person’s draft after a message that another page has prepared', () => {
  const asked = 'RE <a class="internalLink" data-link="calendar/events/4">Match: </a> Can you play?';
  // Text follows the link in `asked`, so a line break separates the draft. After a closing link it
  // would be a space.
  expect(putBeforeDraft(asked, 'About the bus')).toBe(`${asked}\nAbout the bus`);
  // A prepared text that wasn't edited is replaced.
  expect(putBeforeDraft(asked, 'Can you train?', 'Can you train?')).toBe(asked);
  // The typed part, "Can you play?", is already in the message, so it isn't added twice.
  expect(putBeforeDraft(asked, asked)).toBe(asked);
});
