import { keepsCheckIn } from '@common/rights';
import type { Competition, EventsMethods, EventVenue } from '@common/wire/events';
import { View } from '../contacts/records';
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
    const before = known?.competitionLabels?.map((label) => label.contactLabelId) ?? contactLabelIds;
    const manages = [contactLabelIds, before].every((ids) => view.managesTeams(ids, 'Fixture'));
    insist(manages, 'Only managers of the teams can do this');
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
    const isAppointed = keepsCheckIn(new View(session).me);
    insist(managesSomething(session) || isAppointed, 'Only managers can do this');
    insist(address.venueName?.trim(), 'A venue needs a name');
    const { venues } = calendarOf(world, club);
    const known = venues.get(address.addressId);
    insist(known || address.addressId === -1, 'There is no such venue');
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
