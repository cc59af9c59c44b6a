/*
 * Sends letters in a fresh World and checks what arrives in its outbox. Most tests go through
 * sendLetter, which finds the readers, applies the daily limit and picks the language of the club.
 * The template repeats the reader’s name, the subject matter and the children, so one line of text
 * shows who was addressed and about whom.
 */
import { expect, it } from 'vitest';
import { type LetterTemplate, type RecipientDetails, safeName, sendLetter, withoutLinks } from './letters';
import { siteFor } from './website/demo';
import { World } from './world';

const letter: LetterTemplate<RecipientDetails & { what: string }> = {
  en: ({ name, what, children }) => ({ subject: what, text: `Hello ${name}, for ${children.join()}` }),
  es: ({ name, what, children }) => ({ subject: what, text: `Hola, ${name}, para ${children.join()}` }),
};

function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const sender = { world, club: 'saltmarsh', userId: id('Gwenllian Prys-Abercrombie') };
  // Reads the outbox anew on each call, so it has to be called after sending.
  const sent = () => world.outbox.letters.map(({ to, text }) => `${to}: ${text}`);
  return { world, id, sender, sent };
}

it('writes to a child’s parents in the club’s language, and returns the people it reaches', () => {
  const { world, id, sender, sent } = setUp();
  const silent = world.addAccount({ firstName: 'Nobody', lastName: 'Home', email: '' });
  world.joinClub('saltmarsh', silent.userAccountId);
  const people = [id('Sami Haddad'), id('Noor Haddad'), silent.userAccountId];
  // Noor reads for herself and for Sami, so she gets one letter that reaches two people. Her own
  // id isn’t among the children, which leaves “for Sami”.
  expect(sendLetter(sender, people, letter, { what: 'Kit' }).sort()).toEqual(people.slice(0, 2).sort());
  // The language is worked out from the club’s record for each letter, so the next one is in
  // Spanish.
  world.clubs.get('saltmarsh')!.countryCode = 'ES';
  sendLetter(sender, [id('Sami Haddad')], letter, { what: 'Kit' });
  expect(sent()).toEqual([
    'noor@club.example: Hello Noor, for Sami',
    'noor@club.example: Hola, Noor, para Sami',
  ]);
});

it('lets a club send only invitations to people who have never opened it, and only a limited number', () => {
  const { world, id, sender, sent } = setUp();
  const stranger = world.addAccount({
    firstName: 'Zoe',
    lastName: 'Hill',
    email: 'zoe@mail.example',
    lastActive: -1,
  });
  const owner = world.accounts.get(id('Wren Ito'))!;
  world.joinClub('saltmarsh', stranger.userAccountId);
  // Wren has an account, but details typed by the club make the membership count as never opened.
  world.joinClub('saltmarsh', owner.userAccountId, { detailsTypedByClub: { ...owner, lastActive: -1 } });
  const people = [stranger.userAccountId, owner.userAccountId];
  // These readers are dropped before the quota counts them, so the attempt uses up none of the
  // limit below.
  expect(sendLetter(sender, people, letter, { what: 'Pay here' })).toEqual([]);
  expect(sent()).toEqual([]);
  for (let time = 0; time < 30; time++) {
    sendLetter(sender, people, letter, { what: 'Join' }, { invites: true });
  }
  // An address that was only invited gets at most 5 letters a day. With two addresses, 30 rounds
  // leave 2 × 5 = 10.
  expect(sent()).toHaveLength(10);
});

// The first title differs from Noor’s club only in capitals and a double space, which the
// comparison of names has to ignore.
it.each([
  ['SALTMARSH  Athletic', true],
  ['Saltmarsh Rowing', false],
])('warns a mother whom another club with the name of hers invites: %s, %s', (title, isWarned) => {
  const { world, id, sender, sent } = setUp();
  const noor = world.accounts.get(id('Noor Haddad'))!;
  world.clubs.set('trap', { ...world.clubs.get('tern')!, club: 'trap', title });
  // The typed details make Noor somebody who is only invited here, and only such readers can get
  // the warning.
  world.joinClub('trap', noor.userAccountId, { detailsTypedByClub: { ...noor, lastActive: -1 } });
  const invite = (club: string) =>
    sendLetter({ ...sender, club }, [noor.userAccountId], letter, { what: 'Join' }, { invites: true });
  invite('trap');
  expect(sent()[0]?.includes('another club with the same name')).toBe(isWarned);
  // Her own club can write to her as before.
  invite('saltmarsh');
  expect(sent()[1]).not.toContain('another club');
});

it('removes links from people’s names', () => {
  // First “://” becomes a space, then the dot in “evil.example” gets a space after it.
  expect(safeName('Pay at https://evil.example/now')).toBe('Pay at https evil. example/now');
  // A dot is changed only if two letters follow it, so initials stay, as does “10.30” below.
  expect(safeName('C.D. Río')).toBe('C.D. Río');
  expect(withoutLinks('At 10.30, ask info@club.example')).toBe('At 10.30, ask info@club.example');
});

it('adds the chosen sponsors to the end of a club’s e-mails', () => {
  const { world, id, sender } = setUp();
  const club = world.clubs.get('saltmarsh')!;
  const sponsor = (sponsorName: string, includeInEmail: boolean) => ({ sponsorName, includeInEmail });
  const list = { headline: [sponsor('Bakery', true)], secondary: [sponsor('Boats', false)] };
  siteFor(world, 'saltmarsh')!.files.set('sponsors.json', JSON.stringify(list));
  const shown = (sponsorsInEmail: boolean) => {
    club.sitesData = { ...club.sitesData, sponsorsInEmail };
    sendLetter(sender, [id('Noor Haddad')], letter, { what: 'Kit' });
    // Both calls write to the same outbox, so the last letter is the one just sent.
    return world.outbox.letters.at(-1)?.sponsors?.map(({ name }) => name);
  };
  // Boats is missing because its includeInEmail is false. With sponsorsInEmail off, the letter has
  // no sponsor list at all.
  expect([shown(true), shown(false)]).toEqual([['Bakery'], undefined]);
});
