import {
  freePlacesLeft,
  isExistingEvent,
  isInvitedRole,
  isSelected,
  isUpcoming,
  isVisibleToInvitees,
  sellsTickets,
} from '@common/events';
import { isLive } from '@common/members';
import { canManageAllEvents, canSeeAllFixtures } from '@common/rights';
import type { ServerOnly } from '@common/visibility';
import type { Competition, EventFixture, EventUser, EventVenue } from '@common/wire/events';
import { DateTime } from 'luxon';
import { chatsOf } from '../chats/state';
import { labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import type { Session } from '../handlers';
import { ledgerOf } from '../payments/invoices/ledger';
import { soldPlacesByEvent } from '../payments/invoices/places';
import type { Member, World } from '../world';
import { areaState } from '../world';
import { fillDemoCalendar } from './demo';
import { createDemoInvitees } from './demo-answers';
import { notifyOfLostPlayers, removeEventQuestions } from './reminders';

/** An event as the server stores it, with the notes of unpublished drafts. */
export type StoredEvent = ServerOnly<EventFixture>;

/** Prepares an event for sending. The answer of the person who receives it isn’t included. */
export function sendableEvent({ unseen, ...event }: StoredEvent): EventFixture {
  void unseen;
  return event;
}

/** Marks an event as changed because of something like a new answer, although the event’s own fields are the same. */
export const withEditedDate = (event: StoredEvent, editedDate: number): StoredEvent => ({
  ...event,
  changedDate: event.changedDate ?? event.editedDate,
  editedDate,
});

type Answer = Pick<EventUser, 'responseType' | 'responseMessage' | 'respondedDate'>;

/** The events of one club, and who is invited to them. */
export class Calendar {
  /** The events without anybody’s own answer, which `EventView` adds. */
  readonly events = new Map<number, StoredEvent>();
  readonly venues = new Map<number, EventVenue>();
  readonly competitions = new Map<number, Competition>();
  /** The last role that existed when the demo data was created. People with a later one have no made-up answers. */
  lastDemoRoleId = Infinity;
  private readonly inviteesByEvent = new Map<number, Map<number, EventUser>>();
  /** The answers of people who are no longer invited, by event and person. */
  private readonly formerAnswers = new Map<number, Map<number, Answer>>();
  /**
   * Who last changed something, and when. The key names what it was, such as the score of an event or somebody’s
   * answer.
   */
  private readonly lastChanges = new Map<string, { time: number; by: number }>();
  /** The earlier start times of each event, and until when they were valid. */
  private readonly previousStarts = new Map<number, { until: number; startDate: number }[]>();
  /** The batch id of each series, by the person who created it and the name that their app gave it. */
  private readonly batchIds = new Map<string, number>();

  constructor(
    readonly world: World,
    readonly club: string,
  ) {}

  /**
   * The invited people of an event, by their id. For the demo’s events, they are made up when somebody first needs
   * them.
   */
  inviteesOf(event: StoredEvent): Map<number, EventUser> {
    const known = this.inviteesByEvent.get(event.eventFixtureId);
    if (known) return known;
    const places = createDemoInvitees(
      this,
      event,
      membersOfTeams(this, event.contactLabelIds, includesTeamsBelow(event)),
    );
    return this.storeInvitees(event.eventFixtureId, places);
  }

  /** Replaces the list of invited people. */
  storeInvitees(eventFixtureId: number, places: readonly EventUser[]): Map<number, EventUser> {
    const list = new Map(places.map((place) => [place.userAccountId, place]));
    const before = [...(this.inviteesByEvent.get(eventFixtureId)?.values() ?? [])];
    this.inviteesByEvent.set(eventFixtureId, list);
    this.storeFormerAnswers(before.filter(({ userAccountId }) => !list.has(userAccountId)));
    return list;
  }

  /** Invites the members of the event’s teams and these `guests`. People who were invited before keep their answers. */
  replaceInvitees(
    event: StoredEvent,
    members: readonly Member[],
    guests: readonly EventUser[],
  ): Map<number, EventUser> {
    const known = this.inviteesByEvent.get(event.eventFixtureId);
    const staying = members.flatMap((member) => {
      const place = known?.get(member.userAccountId);
      const { roleInTeam, player } = createInvitee(event, member);
      return place?.roleInTeam === 'Guest' ? { ...place, roleInTeam, player } : (place ?? []);
    });
    const places = this.storeInvitees(event.eventFixtureId, [...guests, ...staying]);
    for (const member of members) {
      if (!places.has(member.userAccountId)) {
        this.addInvitee(event, member);
      }
    }
    return places;
  }

  uninvite({ eventFixtureId }: StoredEvent, userIds: readonly number[]): void {
    const places = this.inviteesByEvent.get(eventFixtureId);
    this.storeFormerAnswers(userIds.flatMap((id) => places?.get(id) ?? []));
    for (const id of userIds) {
      places?.delete(id);
    }
  }

  /**
   * Invites one more person. If they were invited before, they get their answer back, unless they had accepted and all
   * places are taken by now.
   */
  addInvitee(event: StoredEvent, member: Member): EventUser {
    const places = this.inviteesOf(event);
    const answer = this.formerAnswers.get(event.eventFixtureId)?.get(member.userAccountId);
    const isLate = answer?.responseType === 'Yes' && freePlacesLeft(event, [...places.values()]) === 0;
    const place = { ...createInvitee(event, member), ...(!isLate && answer) };
    places.set(member.userAccountId, place);
    return place;
  }

  /** Whether somebody was invited before. Their device may not know yet that they no longer are. */
  wasInvited({ eventFixtureId }: StoredEvent, { userAccountId }: Member): boolean {
    return !!this.formerAnswers.get(eventFixtureId)?.has(userAccountId);
  }

  private storeFormerAnswers(places: readonly EventUser[]): void {
    for (const { eventFixtureId, userAccountId, ...place } of places) {
      const { responseType, responseMessage, respondedDate } = place;
      const left = this.formerAnswers.get(eventFixtureId) ?? new Map<number, Answer>();
      left.set(userAccountId, { responseType, responseMessage, respondedDate });
      this.formerAnswers.set(eventFixtureId, left);
    }
  }

  /** The batch id of a new event. All events of a series get the id of the first one. */
  batchIdFor({ eventFixtureId, creatorId }: StoredEvent, series?: string): number {
    if (!series) return eventFixtureId;
    const key = `${creatorId} ${series}`;
    const batchId = this.batchIds.get(key) ?? eventFixtureId;
    this.batchIds.set(key, batchId);
    return batchId;
  }

  recordChange({ requestedAt: time, userId: by }: Session, what: string): void {
    this.lastChanges.set(what, { time, by });
  }

  /** Whether somebody has changed `what` since the request was made. `time` is when the stored value was set. */
  hasNewerChange(session: Session, what: string, time = -1): boolean {
    const last = this.lastChanges.get(what);
    return last && last.time >= time ? session.isOlderThan(last.time, last.by) : session.isOlderThan(time);
  }

  /** Remembers that the answers until now were for another day. */
  rememberPreviousStart({ eventFixtureId, startDate }: StoredEvent): void {
    const before = this.previousStarts.get(eventFixtureId) ?? [];
    this.previousStarts.set(eventFixtureId, [...before, { until: Date.now(), startDate }]);
  }

  /** If the event has moved to another day since somebody answered, returns the start for which they answered. */
  startOfOutdatedAnswer(event: StoredEvent, place: EventUser): number | undefined {
    const { responseType, respondedDate = -1, acknowledgedSelection = -1 } = place;
    // A player who has confirmed the selection since then doesn’t have to answer again.
    if (acknowledgedSelection > 0) return undefined;
    const moves =
      responseType && isUpcoming(event) ? this.previousStarts.get(event.eventFixtureId) : undefined;
    const then = moves ? moves.find(({ until }) => respondedDate < until)?.startDate : undefined;
    return then && !this.isSameDay(then, event.startDate) ? then : undefined;
  }

  /** Whether two times are on the same day in the club’s time zone. */
  isSameDay(one: number, other: number): boolean {
    const zone = this.world.clubs.get(this.club)?.timezone;
    const day = (time: number) => DateTime.fromMillis(time, { zone }).toISODate();
    return day(one) === day(other);
  }

  /** Whether somebody still has to answer, or has to answer again because the event has moved. */
  hasToAnswer(event: StoredEvent, place: EventUser): boolean {
    if (place.responseType && !this.startOfOutdatedAnswer(event, place)) return false;
    return this.isAskedForAnswer(event, place) && !(event.eventType === 'Fixture' && isSelected(place));
  }

  /**
   * Whether somebody is asked for an answer. Everybody is asked to a social event. To other events, guardians and
   * helpers such as umpires aren’t.
   */
  isAskedForAnswer(event: StoredEvent, place: EventUser): boolean {
    const { userType, roleInTeam, userAccountId } = place;
    if (event.eventType === 'Social') return true;
    // Check guardians first, because their role may be in a team below the invited section.
    if (isInvitedAsGuardian(event, place)) return false;
    if (userType || roleInTeam === 'Guest') return !userType || isInvitedRole(userType);

    const roles = this.world.membership(this.club, userAccountId)?.roles;
    const here = roles?.filter(({ teamId }) => event.contactLabelIds.includes(teamId));
    return !here?.length || here.some(({ isPlayer, isManager }) => isPlayer || isManager);
  }

  /** The people who haven’t answered yet. Those with a ticket don’t need to. */
  inviteesWithoutAnswer(event: StoredEvent): EventUser[] {
    const isSold = event.eventType !== 'Fixture' && sellsTickets(event);
    const paid = isSold ? soldPlacesByEvent(this, true).get(event.eventFixtureId)?.paymentTimes : undefined;
    return [...this.inviteesOf(event).values()].filter(
      (place) => !paid?.get(place.userAccountId) && this.hasToAnswer(event, place),
    );
  }

  /** Invites somebody who has joined a team to its future events. Returns the events that have changed. */
  addToFutureEvents(member: Member, teamId: number): StoredEvent[] {
    const { userAccountId } = member;
    const asked = this.futureEvents.filter((event) => this.invitedTeamIds(event).has(teamId));
    return asked.flatMap((event) => {
      if (this.inviteesByEvent.get(event.eventFixtureId)?.has(userAccountId)) return [];
      this.addInvitee(event, member);
      const changed = withEditedDate(event, Date.now());
      this.events.set(event.eventFixtureId, changed);
      return changed;
    });
  }

  /**
   * Updates somebody’s role in the future events of a team, because players are asked for an answer and guardians
   * aren’t. Returns the events that have changed.
   */
  changeRoleInFutureEvents(member: Member, teamId: number): StoredEvent[] {
    const { userAccountId } = member;
    const asked = this.futureEvents.filter((event) => this.invitedTeamIds(event).has(teamId));
    return asked.flatMap((event) => {
      const places = this.inviteesByEvent.get(event.eventFixtureId);
      const known = places?.get(userAccountId);
      const { roleInTeam, player } = createInvitee(event, member);
      if (!places || !known || ['Guest', roleInTeam].includes(known.roleInTeam)) return [];

      places.set(userAccountId, { ...known, roleInTeam, player });
      const changed = withEditedDate(event, Date.now());
      this.events.set(event.eventFixtureId, changed);
      return changed;
    });
  }

  /**
   * Removes people from the future events of a team that they have left, or if the club has to accept them again.
   * Guests stay, and so do people who have paid or are on another invited team.
   */
  uninviteFromFutureEvents(
    members: readonly Member[],
    teamId: number,
  ): { event: StoredEvent; left: Member[]; picked: Member[] }[] {
    const sold = soldPlacesByEvent(this);
    return this.futureEvents.flatMap((event) => {
      const teams = this.invitedTeamIds(event);
      if (!teams.has(teamId)) return [];

      const places = this.inviteesOf(event);
      const paid = sold.get(event.eventFixtureId)?.paymentTimes;
      const left = members.filter(({ userAccountId, roles, waiting }) => {
        const place = places.get(userAccountId);
        const stays = place?.roleInTeam === 'Guest' || paid?.get(userAccountId);
        return place && !stays && (waiting || !roles.some((other) => teams.has(other.teamId)));
      });
      if (!left.length) return [];

      const picked = left.filter(({ userAccountId }) => isSelected(places.get(userAccountId)));
      this.uninvite(
        event,
        left.map(({ userAccountId }) => userAccountId),
      );
      const changed = withEditedDate(event, Date.now());
      this.events.set(event.eventFixtureId, changed);
      return { event: changed, left, picked };
    });
  }

  /** Moves all answers and places of somebody to their other account. */
  moveInvitations(from: number, to: number): void {
    for (const [eventFixtureId, places] of this.inviteesByEvent) {
      const place = places.get(from);
      const event = this.events.get(eventFixtureId);
      if (!place || !event) continue;
      const { eventUserId } = createInvitee(event, { userAccountId: to, roles: [] });
      places.delete(from);
      places.set(to, { ...place, eventUserId, userAccountId: to });
      this.events.set(eventFixtureId, { ...event, editedDate: Date.now() });
    }
  }

  /** Removes somebody who has left the club from all future events, unless they have paid. */
  removeFormerClubMember(userAccountId: number, left?: Member): void {
    const sold = soldPlacesByEvent(this);
    for (const event of this.futureEvents) {
      const { eventFixtureId, creatorId } = event;
      if (creatorId === userAccountId) {
        this.removeCreator(event);
      }
      if (sold.get(eventFixtureId)?.paymentTimes.get(userAccountId)) continue;
      const places = this.inviteesByEvent.get(eventFixtureId);
      const isPicked = isSelected(places?.get(userAccountId));
      places?.delete(userAccountId);
      if (isPicked && left) {
        notifyOfLostPlayers(this, event, [left]);
      }
    }
  }

  /**
   * Removes an event’s creator after they have left. If nobody else may manage it, all managers of its teams can do so
   * from now on.
   */
  removeCreator(event: StoredEvent): void {
    const { eventFixtureId, creatorId, responseOptions } = event;
    const isLeft = [...this.inviteesOf(event).values()].some(
      ({ userAccountId, userType }) => userAccountId !== creatorId && /manager/i.test(userType ?? ''),
    );
    const isOpened = !!responseOptions?.limitManagers && !isLeft;
    this.events.set(eventFixtureId, {
      ...withEditedDate(event, Date.now()),
      creatorId: 0,
      ...(isOpened && { responseOptions: { ...responseOptions, limitManagers: false } }),
    });
  }

  /** All events that are still to come. */
  get futureEvents(): StoredEvent[] {
    return [...this.events.values()].filter((event) => isExistingEvent(event) && isUpcoming(event));
  }

  private invitedTeamIds(event: StoredEvent): ReadonlySet<number> {
    const { contactLabelIds } = event;
    return new Set(includesTeamsBelow(event) ? withTeamsBelow(this, contactLabelIds) : contactLabelIds);
  }

  /**
   * Whether invited people can see an event. They see a draft once its team has been selected and the event is close.
   */
  isVisibleToInvitees(event: StoredEvent): boolean {
    const isDraft = !!event.publishOptions?.draftEvent;
    return !isDraft || isVisibleToInvitees(event, [...this.inviteesOf(event).values()]);
  }

  /** Whether a member is invited. This is faster than `placesOf`, because it creates no made-up answers. */
  isInvited(event: StoredEvent, { userAccountId, roles, waiting }: Member): boolean {
    const known = this.inviteesByEvent.get(event.eventFixtureId);
    if (known) return known.has(userAccountId);
    if (waiting || !roles.length) return false;

    const { contactLabelIds } = event;
    const asked = includesTeamsBelow(event) ? withTeamsBelow(this, contactLabelIds) : contactLabelIds;
    return roles.some(({ teamId }) => asked.includes(teamId));
  }
}

const includesTeamsBelow = ({ eventType }: StoredEvent) => eventType === 'Social';

const calendars = areaState((world) => {
  const clubs = new Map<string, Calendar>();
  world.memberLeftListeners.push((club, userAccountId, left) =>
    clubs.get(club)?.removeFormerClubMember(userAccountId, left),
  );
  const of = (club: string): Calendar => {
    const known = clubs.get(club);
    if (known) return known;

    const calendar = new Calendar(world, club);
    clubs.set(club, calendar);
    if (world.isDemo(club)) {
      fillDemoCalendar(calendar);
    }
    calendar.lastDemoRoleId = world.nextId('addressLabel');
    return calendar;
  };
  return { clubs, of };
});

export const calendarOf = (world: World, club: string): Calendar => calendars(world).of(club);

/** The calendars that somebody has used since the start. */
export const openedCalendars = (world: World): Calendar[] => [...calendars(world).clubs.values()];

/** Finds the venue with a printed check-in code, in any club. */
export function findVenueByCheckInCode(
  world: World,
  kestroUrl: unknown,
): { venue: EventVenue; calendar: Calendar } | undefined {
  const code = typeof kestroUrl === 'string' ? kestroUrl.toLowerCase() : '';
  for (const club of code ? world.clubs.keys() : []) {
    const calendar = calendarOf(world, club);
    const venue = [...calendar.venues.values()].find(
      ({ kestroUrl: own, deleted = -1 }) => own?.toLowerCase() === code && deleted === -1,
    );
    if (venue) return { venue, calendar };
  }
  return undefined;
}

/** Invites a member who has joined these teams, or was accepted by the club, to the teams’ future events. */
export function inviteToFutureEvents(world: World, member: Member, teamIds: readonly number[]): void {
  if (member.waiting) return;
  const { club, userAccountId, guardianIds } = member;
  for (const teamId of teamIds) {
    const calendar = calendarOf(world, club);
    for (const event of calendar.addToFutureEvents(member, teamId)) {
      if (!calendar.isVisibleToInvitees(event)) continue;
      world.push('saveEvent', club, { eventFixture: sendableEvent(event) }, [userAccountId, ...guardianIds]);
    }
  }
}

/** Removes members who have left a team, or have to wait for the club again, from the team’s future events. */
export function removeFromFutureEvents(
  world: World,
  club: string,
  members: readonly Member[],
  teamId: number,
): void {
  const calendar = calendarOf(world, club);
  for (const member of members) {
    removeCreatorFromTeamEvents(world, club, member, teamId);
  }
  for (const { event, left, picked } of calendar.uninviteFromFutureEvents(members, teamId)) {
    removeFromEventChat(
      calendar,
      event,
      left.map(({ userAccountId }) => userAccountId),
    );
    removeEventQuestions(calendar, event, familyIdsOf(left));
    pushUpdatedInvitees(calendar, event, left);
    notifyOfLostPlayers(calendar, event, picked);
  }
}

/** Updates the team’s future events after a member’s role in it has changed. */
export function updateRoleInFutureEvents(world: World, member: Member, teamId: number): void {
  const calendar = calendarOf(world, member.club);
  removeCreatorFromTeamEvents(world, member.club, member, teamId);
  for (const event of calendar.changeRoleInFutureEvents(member, teamId)) {
    pushUpdatedInvitees(calendar, event, [member]);
  }
}

const familyIdsOf = (members: readonly Member[]) =>
  members.flatMap(({ userAccountId, guardianIds }) => [userAccountId, ...guardianIds]);

function pushUpdatedInvitees(calendar: Calendar, event: StoredEvent, members: readonly Member[]): void {
  const { world, club } = calendar;
  const family = calendar.isVisibleToInvitees(event) ? familyIdsOf(members) : [];
  const people = [...family, ...eventManagerIdsOf(world, club, event)];
  world.push('pushEventUpdate', club, { eventFixture: sendableEvent(event) }, people);
}

/** If somebody no longer manages a team, they also stop managing the events that they created for it. */
function removeCreatorFromTeamEvents(
  world: World,
  club: string,
  { userAccountId }: Member,
  teamId: number,
): void {
  const calendar = calendarOf(world, club);
  for (const event of calendar.futureEvents) {
    const { creatorId, contactLabelIds } = event;
    const isTheirs = creatorId === userAccountId && contactLabelIds.includes(teamId);
    if (!isTheirs || contactLabelIds.some((id) => world.canManageTeam(club, userAccountId, id))) continue;
    calendar.removeCreator(event);
  }
}

/**
 * Whether somebody manages an event: as an administrator or fixture secretary, as its creator, as a manager of its
 * teams, or because they were made a manager of this event.
 */
export function isEventManager({ world, club }: ClubContext, event: StoredEvent, userId: number): boolean {
  const member = world.membership(club, userId);
  return (
    (!!member && canManageAllEvents(contactForRights(world, member))) ||
    event.creatorId === userId ||
    event.contactLabelIds.some((teamId) => world.canManageTeam(club, userId, teamId)) ||
    /manager/i.test(calendarOf(world, club).inviteesOf(event).get(userId)?.userType ?? '')
  );
}

/** Whether somebody has all matches in their calendar, even without being invited. */
export const followsMatch = (world: World, member: Member, { eventType }: StoredEvent): boolean =>
  eventType === 'Fixture' && canSeeAllFixtures(contactForRights(world, member));

const contactForRights = (world: World, { isAdministrator, addressId }: Member) => ({
  voucherAdministrator: isAdministrator,
  address: directoryOf(world).addresses.get(addressId),
});

export const eventManagerIdsOf = (world: World, club: string, event: StoredEvent): number[] =>
  world
    .members(club)
    .map(({ userAccountId }) => userAccountId)
    .filter((id) => isEventManager({ world, club }, event, id));

/**
 * Removes a team from all future events. Events that are only for this team are deleted, and past events stay as they
 * are.
 */
export function removeTeamFromFutureEvents(
  world: World,
  club: string,
  teamId: number,
  leave: () => void,
): void {
  const calendar = calendarOf(world, club);
  const { events } = calendar;
  const ofTeam = () =>
    calendar.futureEvents.filter(({ contactLabelIds }) => contactLabelIds.includes(teamId));
  const editedDate = Date.now();
  const own = ofTeam().filter(({ contactLabelIds }) => contactLabelIds.length === 1);
  const ids = new Set(own.map(({ eventFixtureId }) => eventFixtureId));
  for (const event of own) {
    const ended = { ...event, deletedDate: editedDate, editedDate };
    events.set(event.eventFixtureId, ended);
    removeEventQuestions(calendar, ended);
    const invited = calendar.isVisibleToInvitees(event) ? [...calendar.inviteesOf(event).keys()] : [];
    const parents = invited.flatMap((id) => world.membership(club, id)?.guardianIds ?? []);
    const people = [...invited, ...parents, ...eventManagerIdsOf(world, club, event)];
    world.push('saveEvent', club, { eventFixture: sendableEvent(ended) }, people);
  }
  ledgerOf(world)(club).cancelPayments(({ eventFixtureId }) => ids.has(eventFixtureId));
  leave();
  for (const event of ofTeam()) {
    const contactLabelIds = event.contactLabelIds.filter((id) => id !== teamId);
    events.set(event.eventFixtureId, { ...event, contactLabelIds, editedDate });
  }
  for (const follow of world.calendarListeners) {
    follow(club);
  }
}

/** The events that somebody has shared on the web. They have a page even if the club’s website shows no events. */
export const sharedEventIdsOf = areaState(() => new Set<number>());

/** The events of a club by their id. */
export const eventsOf =
  (world: World) =>
  (club: string): Map<number, StoredEvent> =>
    calendarOf(world, club).events;

/** Connects an event with the chat of its selected team. */
export function linkChatToEvent(
  { world, club }: ClubContext,
  eventFixtureId: number,
  conversationId: number,
): void {
  const events = eventsOf(world)(club);
  const event = events.get(eventFixtureId);
  if (event) {
    events.set(eventFixtureId, { ...event, conversationMap: { SelectedTeam: conversationId } });
  }
}

/**
 * Removes people from an event’s chat, unless they are still selected or manage the event. After the event, everybody
 * stays.
 */
export function removeFromEventChat(
  { world, club }: ClubContext,
  event: StoredEvent,
  userIds: readonly number[],
): void {
  const chats = chatsOf(world);
  const chat = chats.all.get(event.conversationMap?.SelectedTeam ?? 0);
  if (!chat || !isUpcoming(event)) return;

  const places = calendarOf(world, club).inviteesOf(event);
  const stays = (id: number) => isSelected(places.get(id)) || isEventManager({ world, club }, event, id);
  for (const id of userIds) {
    chats.leaveMatchChat(chat, id, stays);
  }
}

/** The ids of the people who are selected for an event. */
export function selectedUserIdsOf({ world, club }: ClubContext, eventFixtureId: number): number[] {
  const calendar = calendarOf(world, club);
  const event = calendar.events.get(eventFixtureId);
  const places = event ? [...calendar.inviteesOf(event).values()] : [];
  return places.filter(isSelected).map(({ userAccountId }) => userAccountId);
}

type ClubContext = Pick<Calendar, 'world' | 'club'>;

/** The members of these teams, and with `below` also those of all teams below them. */
export function membersOfTeams(
  { world, club }: ClubContext,
  teamIds: readonly number[],
  below = false,
): Member[] {
  const asked = new Set(below ? withTeamsBelow({ world, club }, teamIds) : teamIds);
  return world
    .members(club)
    .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => asked.has(teamId)));
}

export function withTeamsBelow({ world, club }: ClubContext, teamIds: readonly number[]): number[] {
  const found = new Set(teamIds);
  const labels = labelsOf(world, club).filter(isLive);
  for (let before = 0; before < found.size;) {
    before = found.size;
    for (const { contactLabelId, parentContactLabelId } of labels) {
      if (found.has(parentContactLabelId)) {
        found.add(contactLabelId);
      }
    }
  }
  return [...found];
}

/**
 * Whether somebody is only invited as a guardian and isn’t asked to come themselves. At social events, this never
 * applies.
 */
export const isInvitedAsGuardian = (
  { eventType }: Pick<StoredEvent, 'eventType'>,
  { roleInTeam, userType }: EventUser,
): boolean => eventType !== 'Social' && roleInTeam === 'Guardian' && !userType;

/** The role because of which a member is invited. */
export const invitedRoleOf = (
  { contactLabelIds }: Pick<StoredEvent, 'contactLabelIds'>,
  { roles }: Pick<Member, 'roles'>,
) => roles.find(({ teamId }) => contactLabelIds.includes(teamId)) ?? roles[0];

/** A member’s entry in the list of an event, without an answer. */
export function createInvitee(
  event: Pick<StoredEvent, 'eventFixtureId' | 'contactLabelIds'>,
  member: Pick<Member, 'userAccountId' | 'roles'>,
): EventUser {
  const { eventFixtureId } = event;
  const { userAccountId } = member;
  const role = invitedRoleOf(event, member);
  return {
    eventUserId: eventFixtureId * 10_000 + (userAccountId % 10_000),
    eventFixtureId,
    userAccountId,
    responseType: null,
    responseMessage: '',
    respondedDate: -1,
    selected: -1,
    draftSelection: -1,
    acknowledgedSelection: -1,
    userType: null,
    roleInTeam: role?.name ?? 'Guest',
    player: !!role?.isPlayer,
    position: '',
    lastViewedDate: -1,
  };
}
