/*
 * Checks how a team's squad is built, saved and loaded again, and how a team's website settings
 * get their defaults. `createSquad` turns contacts into editor rows, `squadInfo` reduces rows to
 * the data to save, and `loadSquadPeople` joins that data with the contacts again. The second test
 * runs the last two in a circle, so both must agree on how a heading without text is stored.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { teamSiteSettings, withTeamSiteDefaults } from './team-site';
import { createSquad, loadSquadPeople, squadInfo } from './team-squad';

/**
 * The name is split at its space, so it needs exactly two words. The cast allows missing fields,
 * as long as the tested functions don't read them.
 */
const member = (
  userAccountId: number,
  name: string,
  address: object = {},
  { deletedTimestamp = -1, roles = ['Player'] } = {},
) => {
  const [firstName, lastName] = name.split(' ');
  const addressLabels = roles.map((role) => ({
    contactLabelId: 5,
    deletedTimestamp,
    clubRole: { name: role, isPlayer: role === 'Player' },
  }));
  return { userAccountId, firstName, lastName, address, addressLabels } as unknown as Contact;
};
const ids = (squad: { userAccountId?: number }[]) => squad.map(({ userAccountId }) => userAccountId);

it('starts with all members of a team by last name, without those who refuse to be published', () => {
  // Members 5 and 6 fail `isOnTeam`, so they appear in neither list. Member 4 is on the team, but
  // goes to `excluded`.
  const members = [
    member(1, 'Zoë Abara', { position: { shirtNo: '7', position: 'GK' } }),
    member(2, 'Ana Zimmer'),
    member(3, 'Ana Abara', { publicationConsent: true }),
    member(4, 'Wren Ito', { publicationConsent: false }),
    member(5, 'Jo Left', {}, { deletedTimestamp: 1700000000000 }),
    member(6, 'Paz Parent', {}, { roles: ['Guardian'] }),
    member(7, 'Una Zz', { position: { shirtNo: '9', position: 'ST' } }, { roles: ['Guardian', 'Coach'] }),
  ];
  const { squad, excluded } = createSquad(members, 5);
  // The sort keys are "Abara Ana", "Abara Zoë", "Zimmer Ana" and "Zz Una", so the first name
  // decides between members 3 and 1.
  expect(ids(squad)).toEqual([3, 1, 2, 7]);
  expect(squad[1]).toMatchObject({ clubRole: 'GK', shirtNo: '7', useProfileImage: true, canMessage: false });
  // This member only coaches the team, so her position as a player in another team isn't used.
  expect(squad[3]).toMatchObject({ clubRole: 'Coach', shirtNo: '' });
  expect(ids(excluded)).toEqual([4]);
  expect(createSquad(members, 6)).toEqual({ squad: [], excluded: [] });
});

it('saves only published data, and restores the same squad from it', () => {
  const [ana, wren] = [member(1, 'Ana Li'), member(2, 'Wren Ito')];
  const stored = squadInfo([
    { subtitle: 'Staff' },
    {
      userAccountId: 1,
      contact: ana,
      clubRole: 'CO',
      shirtNo: '4',
      useProfileImage: true,
      canMessage: false,
    },
    { subtitle: '' },
    { userAccountId: 2, contact: wren, clubRole: '', useProfileImage: false, canMessage: true },
  ]);
  // Contacts, shirt numbers and options that are false are dropped, and the heading with an empty
  // text becomes an empty object.
  expect(stored).toEqual([
    { subtitle: 'Staff' },
    { userAccountId: 1, clubRole: 'CO', useProfileImage: true },
    {},
    { userAccountId: 2, canMessage: true },
  ]);

  const refused = member(2, 'Wren Ito', { publicationConsent: false });
  const again = loadSquadPeople(
    stored,
    new Map([
      [1, ana],
      [2, refused],
    ]),
  );
  // Wren's row is gone, because the newer record refuses publication.
  expect(squadInfo(again)).toEqual(stored.slice(0, 3));
  // The heading without text is restored, too, so that somebody can edit or remove it.
  expect(again[2]).toEqual({ subtitle: '' });
});

it('returns default settings for a team that was never on the website, and keeps existing ones', () => {
  const lastPublishedTimestamp = 5;
  expect(teamSiteSettings({ sitesData: { lastPublishedTimestamp } })).toMatchObject({
    public: false,
    hasSquad: false,
    lastPublishedTimestamp,
    teamPage: { hasContacts: true, fixtures: true, showIntro: false },
  });
  // A stored `false` must survive, while missing settings are filled in.
  const { teamPage } = withTeamSiteDefaults(
    teamSiteSettings({ sitesData: { public: true, teamPage: { results: false } } }),
  );
  expect(teamPage).toMatchObject({ fixtures: true, results: false, hasContacts: true });
});
