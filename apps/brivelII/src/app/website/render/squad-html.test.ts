/*
 * Checks which members appear on a team's page and how their HTML is structured. `draw` sends the
 * entries through `squadRows` and then `SquadHtmlService`, and parses the result into an element,
 * so the tests look at real elements instead of comparing strings. The services behind the cards
 * are replaced with small fakes.
 */
import { TestBed } from '@angular/core/testing';
import { EmailService } from '@app/shared/data/email.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { initials } from '@app/shared/data/person';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { SiteLanguageService } from './site-language.service';
import { SquadHtmlService, squadRows } from './squad-html.service';

/**
 * The cast is needed because only a few fields of a contact are filled in. `hasProfileImage` is
 * missing, so the cards show initials and contain no `img` of their own.
 */
const member = (userAccountId: number, firstName: string, publicationConsent?: boolean | null) =>
  ({ userAccountId, firstName, lastName: 'Li', address: { publicationConsent } }) as unknown as Contact;
/**
 * The four members cover each state of the consent: undefined, true, false and null.
 */
const members = new Map(
  [member(1, 'Ann'), member(2, 'Bo', true), member(3, 'Cy', false), member(4, 'Di', null)].map((one) => [
    one.userAccountId,
    one,
  ]),
);

async function draw(entries: SquadEntry[]): Promise<Element> {
  TestBed.configureTestingModule({
    providers: [
      { provide: EmailService, useValue: { getEmbedEncryptedId: async (id: number) => `x${id}` } },
      { provide: GeneralUtilsService, useValue: { getInitials: initials } },
      { provide: SiteLanguageService, useValue: { translate: (text: string) => text } },
    ],
  });
  const box = document.createElement('div');
  const squad = squadRows(entries, members);
  box.innerHTML = (await TestBed.inject(SquadHtmlService).buildTeamDataHtml(squad)).value;
  return box;
}
const names = (box: Element) => Array.from(box.querySelectorAll('strong'), (name) => name.textContent);

// Ann's undefined consent lets her through, while Di's null counts as a refusal, like Cy's false.
// The id 5 isn't in the map and stands for somebody who has left.
it('names members who agreed or were never asked, but nobody who refused or left', async () => {
  const box = await draw([1, 2, 3, 4, 5].map((userAccountId) => ({ userAccountId })));
  expect(names(box)).toEqual(['Ann Li', 'Bo Li']);
});

it('is empty if only headings remain', async () => {
  // Cy has refused, so no row has a contact and `squadRows` drops both headings as well.
  const box = await draw([{ subtitle: 'Goal' }, { userAccountId: 3 }, { subtitle: 'Field' }]);
  expect(box.textContent).toBe('');
});

it('puts each group below its heading, in its own block', async () => {
  const box = await draw([
    { userAccountId: 1 },
    { subtitle: 'Goal' },
    { subtitle: 'Field' },
    { userAccountId: 2 },
  ]);
  const blocks = Array.from(box.children, (block) => [
    block.className,
    block.querySelector('h4')?.textContent,
  ]);
  // Ann comes before the first heading, so her block has none. "Goal" is directly followed by
  // another heading and still gets a closed block of its own; otherwise "Field" would be nested in
  // it and missing from `box.children`.
  expect(blocks).toEqual([
    ['content-block', undefined],
    ['content-block', 'Goal'],
    ['content-block', 'Field'],
  ]);
  expect(box.querySelectorAll('.row').length).toBe(3);
});

it('lets visitors write only to members the webmaster has selected, and treats typed markup as text', async () => {
  const box = await draw([
    { userAccountId: 1, canMessage: true, clubRole: '<img src=x onerror=alert(1)>' },
    { userAccountId: 2 },
    { subtitle: '<b>Field</b>' },
  ]);
  // The fake email service turns the id 1 into "x1". Bo has no `canMessage`, so his card isn't a
  // link.
  expect(box.querySelector('a')?.getAttribute('targetId')).toBe('x1');
  expect(box.querySelectorAll('a').length).toBe(1);
  expect(box.querySelector('img, h4 b')).toBeNull();
  expect(box.textContent).toContain('<img src=x');
});
