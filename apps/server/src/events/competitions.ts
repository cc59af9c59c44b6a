import { isSectionTreasurer, labelsById } from '@common/members';
import { keepsCheckIn } from '@common/rights';
import type { Competition, EventsMethods, EventVenue } from '@common/wire/events';
import { isDeepStrictEqual } from 'node:util';
import { labelsOf, View } from '../contacts/records';
import { type Handlers, insist } from '../handlers';
import { managesSomething } from './events';
import { calendarOf } from './state';
import { EventView } from './view';

export const competitionHandlers: Handlers<EventsMethods> = {
  allCompetitions: (_, { world, club }) => ({
    competitions: [...calendarOf(world, club).competitions.values()],
  }),

  saveCompetition: ({ competitionId, contactLabelIds, ...fields }, session) => {
    const { world, club } = session;
    const { competitions } = calendarOf(world, club);
    const known = competitions.get(competitionId);
    const view = new EventView(session);
    const before = known?.competitionLabels?.map((label) => label.contactLabelId) ?? [];
    const added = contactLabelIds.filter((id) => !before.includes(id));
    const manages = view.managesTeams(before.length ? before : contactLabelIds, 'Fixture');
    const mayAdd = added.every((id) => view.labels.has(id) && view.managesTeams([id], 'Fixture'));
    insist(manages && mayAdd, 'Only managers of the teams can do this');
    insist(fields.title.trim(), 'A competition needs a name');
    insist(known || competitionId === -1, 'There is no such competition');
    const id = known?.competitionId ?? world.nextId('competition');
    const competition: Competition = {
      createdTimestamp: Date.now(),
      deletedTimestamp: -1,
      archiveSeasonId: 0,
      ...known,
      ...fields,
      competitionId: id,
      competitionLabels: contactLabelIds.map((contactLabelId) => ({ contactLabelId })),
      editedTimestamp: Date.now(),
    };
    competitions.set(id, competition);
    return { competition };
  },

  deleteCompetition: ({ competitionId }, session) => {
    const { competitions } = calendarOf(session.world, session.club);
    const known = competitions.get(competitionId);
    insist(known, 'There is no such competition');
    const teams = known.competitionLabels?.map(({ contactLabelId }) => contactLabelId) ?? [];
    insist(new EventView(session).managesTeams(teams, 'Fixture'), 'Only managers of the teams can do this');
    const competition = { ...known, deletedTimestamp: Date.now(), editedTimestamp: Date.now() };
    competitions.set(competitionId, competition);
    return { competition };
  },

  eventFixtureAddresses: (_, { world, club }) => ({
    eventAddresses: [...calendarOf(world, club).venues.values()],
  }),

  saveAddress: ({ address }, session) => {
    const { world, club, clubRecord } = session;
    const { me } = new View(session);
    const labels = labelsById(labelsOf(world, club));
    const keepsCodes = session.administrator || keepsCheckIn(me) || isSectionTreasurer(me, labels);
    insist(managesSomething(session) || keepsCodes, 'Only managers can do this');
    insist(address.venueName?.trim(), 'A venue needs a name');
    const { venues } = calendarOf(world, club);
    const known = venues.get(address.addressId);
    insist(known || address.addressId === -1, 'There is no such venue');
    // Its code is printed and hangs on the wall. Where it lies on the map, managers find out.
    const isChanged = Object.entries(address).some(
      ([name, value]) =>
        !['latitude', 'longitude'].includes(name) &&
        !isDeepStrictEqual(value, known?.[name as keyof EventVenue]),
    );
    const hasCode = !!known?.kestroUrl || !!address.kestroUrl;
    insist(keepsCodes || !hasCode || !isChanged, 'Only administrators change a venue with a check-in code');
    const { kestroUrl } = address;
    // A code leads to one venue, whichever club's it is.
    const isTaken = [...world.clubs.keys()].some((other) =>
      [...calendarOf(world, other).venues.values()].some(
        (venue) => venue !== known && venue.kestroUrl?.toLowerCase() === kestroUrl?.toLowerCase(),
      ),
    );
    insist(!kestroUrl || !isTaken, 'Another venue has this link');
    const addressId = known?.addressId ?? 5000 + world.nextId('venue');
    const saved: EventVenue = {
      deleted: -1,
      ...known,
      ...address,
      addressId,
      addressBookId: clubRecord.addressBookId,
    };
    venues.set(addressId, saved);
    return { address: saved };
  },
};
