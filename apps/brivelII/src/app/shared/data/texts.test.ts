import { sanitise } from '@app/platform/data/markup';
import { expect, it } from 'vitest';
import { linkText } from './link-text';
import { formatPhoneNumber } from './phone';
import { firstPhoneCountry } from './phone-value';
import { questionTitle } from './question-title';
import { highlightSearch, siteMediaFile, spaceBeforeSecondWord, toAnchorText, truncate } from './texts';

it('turns addresses into links that open outside the app', () => {
  const link = (href: string, text: string) =>
    `<a href="${href}" target="_system" rel="noopener noreferrer">${text}</a>`;
  expect(linkText('See www.example.com/a-very-long-address.html or mail jo@example.com.')).toBe(
    `See ${link('https://www.example.com/a-very-long-address.html', 'www.example.com/a-very-lo…')} or mail ${link('mailto:jo@example.com', 'jo@example.com')}.`,
  );
  expect(linkText('<a href="https://a.example">a.example</a> <b>1 &lt; 2</b>')).toContain('<b>1 &lt; 2</b>');
  expect(linkText('one\ntwo', 'andFormat')).toBe('one<br/>two');
  const film = 'https://example.com/a_b_c';
  expect(linkText(`See_you\n${film}`, 'andFormat')).toBe(`See_you<br>${link(film, film)}`);
  expect(linkText('Tue_b4r_Wed_b4r_', 'b4r')).toBe('Tue|Wed_b4r_');
});

it.each([
  ['<img src="a.png" onerror="alert(1)">', '<img src="a.png">'],
  [
    '<a href="javascript:alert(1)" data-event="7" class="open">Match</a>',
    '<a data-event="7" class="open">Match</a>',
  ],
  ['<script>alert(1)</script><style>*{}</style>Hi', 'Hi'],
  ['<form action="//evil.example"><input name="password"></form>', ''],
  ['<p style="color: red; position: fixed; inset: 0">Hi</p>', '<p style="color: red;">Hi</p>'],
  [
    '<a href="https://evil.example">x</a>',
    '<a href="https://evil.example" target="_blank" rel="noopener noreferrer">x</a>',
  ],
])('cleans %s', (markup, clean) => {
  expect(sanitise(markup)).toBe(clean);
});

it('replaces the placeholders in a question, and uses its description if there is no title', () => {
  const club = { title: 'Rovers & Co', websiteDomain: 'rovers.example' };
  const title = 'May !{clubName} photograph !{fullName}?';
  expect(questionTitle({ title }, club, 'Jo Li')).toBe('May Rovers & Co photograph Jo Li?');
  const description = '<p>I have <a href="https://a.example">read</a></p><p>!{website}</p>';
  expect(questionTitle({ title: '', description }, club, 'Jo Li')).toBe('I have read rovers.example');
});

it('highlights search results without changing their letters', () => {
  const hit = (text: string) => `<span class='highlight'>${text}</span>`;
  expect(highlightSearch('Anna and Dan', 'an')).toBe(`${hit('An')}na ${hit('an')}d D${hit('an')}`);
  expect(highlightSearch('Fish &amp; chips', 'amp')).toBe('Fish &amp; chips');
  expect(highlightSearch('Women’s', 'women&#39;s')).toBe(hit('Women’s'));
  expect(highlightSearch('(U12)', '(')).toBe(`${hit('(')}U12)`);
  expect(highlightSearch('Jo', 'coach', { secondary: 'Coach, U12' })).toBe(`${hit('Coach')}, U12`);
  expect(highlightSearch('x'.repeat(30) + ' goal', 'goal', { length: 36 })).toBe(
    `...${'x'.repeat(8)} ${hit('goal')}`,
  );
  expect(highlightSearch('x'.repeat(60) + ' goal', 'goal', { length: 36 })).toContain(hit('goal'));
  // Never cut a character reference in half.
  expect(highlightSearch('Men&#39;s 1sts', 'me', { length: 4 })).toBe(`${hit('Me')}n&#39;...`);
});

it('shortens and formats texts', () => {
  expect(truncate('a'.repeat(25))).toBe(`${'a'.repeat(20)}...`);
  expect(truncate('abcdef', [3, ''])).toBe('abc');
  expect(['Club News', 'Fees & Kit'].map(toAnchorText)).toEqual(['clubNews', 'fees&Kit']);
  expect(siteMediaFile('folder/my file.pdf')).toBe('folder/my%20file.pdf');
  expect(formatPhoneNumber('07400 123456', 'gb', 'localInternational')).toBe('07400 123456');
  expect(formatPhoneNumber('+447400123456', 'ie', 'localInternational')).toBe('00 44 7400 123456');
  expect(formatPhoneNumber('ask Jo', 'gb')).toBe('ask Jo');
  expect(formatPhoneNumber('1985.jo@example.com', 'gb')).toBe('1985.jo@example.com');
});

it.each([
  ['firstName', 'first Name'],
  ['ClubSettingsPage', 'Club Settings Page'],
  ['URL', 'U R L'],
  ['Home', 'Home'],
])('splits "%s" into "%s"', (name, words) => expect(spaceBeforeSecondWord(name)).toBe(words));

it('uses the first country that has phone numbers', () => {
  expect(firstPhoneCountry(['', undefined, '419', 'ie', 'GB'])).toBe('IE');
  expect(firstPhoneCountry(['419'])).toBe('GB');
});
