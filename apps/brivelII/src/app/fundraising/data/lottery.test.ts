/*
 * Checks the lottery's pure functions and PDF papers without any Angular services. The papers are
 * created from an empty page and loaded again, while the email functions run on small lists and
 * templates. Ages are calculated from the current year, so the tests don't expire.
 */
import type { Contact } from '@common/wire/contacts';
import { PDFDocument } from 'pdf-lib';
import { expect, it } from 'vitest';
import { ticketPageForUser } from './lottery';
import {
  extractBody,
  fillTemplate,
  findLotteryEmailRecipients,
  idsWithGuardians,
  prepText,
} from './lottery-mail';
import { makeDirectDebitForm, makePoster } from './lottery-papers';

const pixel =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * Stands in for a PDF template: one empty A4 page, measured in points. The slice gives a buffer
 * that contains only the bytes of the document.
 */
async function template(): Promise<ArrayBuffer> {
  const paper = await PDFDocument.create();
  paper.addPage([595, 842]);
  return (await paper.save()).slice().buffer;
}

// The standard PDF fonts can't encode "Ж" or the emoji, so the form needs toPrintableText first.
// The second poster gets four bytes and a text that aren't PNG pictures, and must be created
// without them.
it('creates documents even without a crest, a QR code or a printable name', async () => {
  const club = { title: 'Žilina Ж 🦆 & Söhne', bgColor: '#ffffff' };
  const papers = [
    await makePoster(await template(), club, pixel),
    await makePoster(await template(), { ...club, crest: new ArrayBuffer(4) }, 'no picture'),
    await makeDirectDebitForm(await template(), club),
  ];
  for (const paper of papers) {
    expect((await PDFDocument.load(paper)).getPageCount()).toBe(1);
  }
});

it('writes only to adults and guardians who accept emails', () => {
  const live = { deleted: -1, stopBrivelMailTimestamp: -1 };
  const member = (userAccountId: number, more = {}) =>
    ({
      userAccountId,
      dob: '01/01/1980',
      email: 'a.b+c@club.example',
      address: live,
      ...more,
    }) as unknown as Contact;
  // The outer key is the address book and the inner keys are user ids. For member 1, guardian 5
  // remains, 6 has stopped emails, and 8 isn't marked as a guardian.
  const guardians = { 7: { 5: { guardian: true }, 6: { guardian: true }, 8: { guardian: false } } };
  const members = [
    member(1, { guardians }),
    member(2, { dob: `01/01/${new Date().getFullYear() - 17}` }),
    member(3, { email: 'a@b' }),
    member(4, { address: { ...live, deleted: 9 } }),
    member(5, { email: '' }),
    member(6, { address: { ...live, stopBrivelMailTimestamp: 9 } }),
    member(9, { email: 'anna@fc-köln.de' }),
  ];
  const chosen = findLotteryEmailRecipients(members);
  expect(chosen.map(({ userAccountId }) => userAccountId)).toEqual([1, 9]);
  // Member 5 has no email address and so isn't a recipient, but is added as a guardian, because
  // guardians are checked only for whether they accept emails.
  expect(idsWithGuardians(chosen, members, 7)).toEqual([1, 9, 5]);
});

// The expected address ends with a slash although the club's setting has none, so the test also
// covers how the address is normalised.
it('sells tickets only to adults, and to users whose age is unknown', () => {
  const club = { partnerData: { brivelLottery: { microSiteUrl: 'https://play.example' } } };
  const born = (years: number) => ({ dob: `01/01/${new Date().getFullYear() - years}` });
  const pages = [born(12), born(19), {}].map((user) => ticketPageForUser(club, user));
  expect(pages).toEqual([undefined, 'https://play.example/', 'https://play.example/']);
});

// The "$&" would insert the placeholder again if the value were used as a plain replacement text.
// The result has to contain it literally, with only the ampersand escaped.
it('escapes the club’s name in an email', () => {
  const page = '<html><style>p{}</style><body class="x"><p>!clubTitle</p></body></html>';
  const merged = fillTemplate(extractBody(page), { '!clubTitle': '<b>$& Co' });
  expect(merged).toBe('<body class="x"><p>&lt;b&gt;$&amp; Co</p></body>');
  expect(prepText(page)).toBe('!clubTitle');
  // The plain text contains the link for tickets as well.
  const ask = fillTemplate(
    '<title>Win</title><p>!club</p><p><a href="https://play.example/?a=1&amp;b=2">Buy a ticket</a></p>',
    {
      '!club': 'Otters & Co',
    },
  );
  // The title is dropped with its content, paragraphs are separated by an empty line, and escaped
  // ampersands become plain ones, in the link too.
  expect(prepText(ask)).toBe('Otters & Co\n\nBuy a ticket (https://play.example/?a=1&b=2)');
});
