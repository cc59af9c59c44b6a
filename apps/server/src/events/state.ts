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
import { demoCalendar } from './demo';
import { demoPlaces } from './demo-answers';
import { takeBackQuestions, tellOfLoss } from './reminders';

/** An event as the server stores it, with the notes of unpublished drafts. */
export type KeptEvent = ServerOnly<EventFixture>;

/** Prepares an event for sending. The answer of the person who receives it isn’t included. */
export function told({ unseen, ...event }: KeptEvent): EventFixture {
  void unseen;
  return event;
}

/** Marks an event as changed because of something like a new answer, although the event’s own fields are the same. */
export const sameWith = (event: KeptEvent, editedDate: number): KeptEvent => ({
  ...event,
  changedDate: event.changedDate ?? event.editedDate,
  editedDate,
});

type Answer = Pick<EventUser, 'responseType' | 'responseMessage' | 'respondedDate'>;

/** The events of one club, and who is invited to them. */
export class Calendar {
  /** The events without anybody’s own answer, which `EventView` adds. */
  readonly events = new Map<number, KeptEvent>();
  readonly venues = new Map<number, EventVenue>();
  readonly competitions = new Map<number, Competition>();
  /** The last role that existed when the demo data was created. People with a later one have no made-up answers. */
  lastRoleId = Infinity;
  private readonly invited = new Map<number, Map<number, EventUser>>();
  /** The answers of people who are no longer invited, by event and person. */
  private readonly uninvited = new Map<number, Map<number, Answer>>();
  /**
   * Who last changed something, and when. The key names what it was, such as the score of an event or somebody’s
   * answer.
   */
  private readonly said = new Map<string, { time: number; by: number }>();
  /** The earlier start times of each event, and until when they were valid. */
  private readonly movedFrom = new Map<number, { until: number; startDate: number }[]>();
  /** The batch id of each series, by the person who created it and the name that their app gave it. */
  private readonly batches = new Map<string, number>();

  constructor(
    readonly world: World,
    readonly club: string,
  ) {}

  /**
   * The invited people of an event, by their id. For the demo’s events, they are made up when somebody first needs
   * them.
   */
  placesOf(event: KeptEvent): Map<number, EventUser> {
    const known = this.invited.get(event.eventFixtureId);
    if (known) return known;
    const places = demoPlaces(this, event, membersOn(this, event.contactLabelIds, isForAll(event)));
    return this.invite(event.eventFixtureId, places);
  }

  /** Replaces the list of invited people. */
  invite(eventFixtureId: number, places: readonly EventUser[]): Map<number, EventUser> {
    const list = new Map(places.map((place) => [place.userAccountId, place]));
    const before = [...(this.invited.get(eventFixtureId)?.values() ?? [])];
    this.invited.set(eventFixtureId, list);
    this.keepAnswers(before.filter(({ userAccountId }) => !list.has(userAccountId)));
    return list;
  }

  /** Invites the members of the event’s teams and these `guests`. People who were invited before keep their answers. */
  inviteMembers(
    event: KeptEvent,
    members: readonly Member[],
    guests: readonly EventUser[],
  ): Map<number, EventUser> {
    const known = this.invited.get(event.eventFixtureId);
    const staying = members.flatMap((member) => {
      const place = known?.get(member.userAccountId);
      const { roleInTeam, player } = placeOf(event, member);
      return place?.roleInTeam === 'Guest' ? { ...place, roleInTeam, player } : (place ?? []);
    });
    const places = this.invite(event.eventFixtureId, [...guests, ...staying]);
    for (const member of members) {
      if (!places.has(member.userAccountId)) {
        this.add(event, member);
      }
    }
    return places;
  }

  uninvite({ eventFixtureId }: KeptEvent, userIds: readonly number[]): void {
    const places = this.invited.get(eventFixtureId);
    this.keepAnswers(userIds.flatMap((id) => places?.get(id) ?? []));
    for (const id of userIds) {
      places?.delete(id);
    }
  }

  /**
   * Invites one more person. If they were invited before, they get their answer back, unless they had accepted and all
   * places are taken by now.
   */
  add(event: KeptEvent, member: Member): EventUser {
    const places = this.placesOf(event);
    const answer = this.uninvited.get(event.eventFixtureId)?.get(member.userAccountId);
    const isLate = answer?.responseType === 'Yes' && freePlacesLeft(event, [...places.values()]) === 0;
    const place = { ...placeOf(event, member), ...(!isLate && answer) };
    places.set(member.userAccountId, place);
    return place;
  }

  /** Whether somebody was invited before. Their device may not know yet that they no longer are. */
  wasInvited({ eventFixtureId }: KeptEvent, { userAccountId }: Member): boolean {
    return !!this.uninvited.get(eventFixtureId)?.has(userAccountId);
  }

  private keepAnswers(places: readonly EventUser[]): void {
    for (const { eventFixtureId, userAccountId, ...place } of places) {
      const { responseType, responseMessage, respondedDate } = place;
      const left = this.uninvited.get(eventFixtureId) ?? new Map<number, Answer>();
      left.set(userAccountId, { responseType, responseMessage, respondedDate });
      this.uninvited.set(eventFixtureId, left);
    }
  }

  /** The batch id of a new event. All events of a series get the id of the first one. */
  batchFor({ eventFixtureId, creatorId }: KeptEvent, series?: string): number {
    if (!series) return eventFixtureId;
    const key = `${creatorId} ${series}`;
    const batchId = this.batches.get(key) ?? eventFixtureId;
    this.batches.set(key, batchId);
    return batchId;
  }

  note({ requestedAt: time, userId: by }: Session, what: string): void {
    this.said.set(what, { time, by });
  }

  /** Whether somebody has changed `what` since the request was made. `time` is when the stored value was set. */
  hasNewer(session: Session, what: string, time = -1): boolean {
    const last = this.said.get(what);
    return last && last.time >= time ? session.isOlderThan(last.time, last.by) : session.isOlderThan(time);
  }

  /** Remembers that the answers until now were for another day. */
  noteMove({ eventFixtureId, startDate }: KeptEvent): void {
    const before = this.movedFrom.get(eventFixtureId) ?? [];
    this.movedFrom.set(eventFixtureId, [...before, { until: Date.now(), startDate }]);
  }

  /** If the event has moved to another day since somebody answered, returns the start for which they answered. */
  answeredFor(event: KeptEvent, place: EventUser): number | undefined {
    const { responseType, respondedDate = -1, acknowledgedSelection = -1 } = place;
    // A player who has confirmed the selection since then doesn’t have to answer again.
    if (acknowledgedSelection > 0) return undefined;
    const moves = responseType && isUpcoming(event) ? this.movedFrom.get(event.eventFixtureId) : undefined;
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
  owesAnswer(event: KeptEvent, place: EventUser): boolean {
    if (place.responseType && !this.answeredFor(event, place)) return false;
    return this.isAsked(event, place) && !(event.eventType === 'Fixture' && isSelected(place));
  }

  /**
   * Whether somebody is asked for an answer. Everybody is asked to a social event. To other events, guardians and
   * helpers such as umpires aren’t.
   */
  isAsked(event: KeptEvent, place: EventUser): boolean {
    const { userType, roleInTeam, userAccountId } = place;
    if (event.eventType === 'Social') return true;
    // Check guardians first, because their role may be in a team below the invited section.
    if (bringsChild(event, place)) return false;
    if (userType || roleInTeam === 'Guest') return !userType || isInvitedRole(userType);

    const roles = this.world.membership(this.club, userAccountId)?.roles;
    const here = roles?.filter(({ teamId }) => event.contactLabelIds.includes(teamId));
    return !here?.length || here.some(({ isPlayer, isManager }) => isPlayer || isManager);
  }

  /** The people who haven’t answered yet. Those with a ticket don’t need to. */
  silentAbout(event: KeptEvent): EventUser[] {
    const isSold = event.eventType !== 'Fixture' && sellsTickets(event);
    const paid = isSold ? soldPlacesByEvent(this, true).get(event.eventFixtureId)?.paymentTimes : undefined;
    return [...this.placesOf(event).values()].filter(
      (place) => !paid?.get(place.userAccountId) && this.owesAnswer(event, place),
    );
  }

  /** Invites somebody who has joined a team to its future events. Returns the events that have changed. */
  inviteNewcomer(member: Member, teamId: number): KeptEvent[] {
    const { userAccountId } = member;
    const asked = this.planned.filter((event) => this.teamsAskedTo(event).has(teamId));
    return asked.flatMap((event) => {
      if (this.invited.get(event.eventFixtureId)?.has(userAccountId)) return [];
      this.add(event, member);
      const changed = sameWith(event, Date.now());
      this.events.set(event.eventFixtureId, changed);
      return changed;
    });
  }

  /**
   * Updates somebody’s role in the future events of a team, because players are asked for an answer and guardians
   * aren’t. Returns the events that have changed.
   */
  changeRole(member: Member, teamId: number): KeptEvent[] {
    const { userAccountId } = member;
    const asked = this.planned.filter((event) => this.teamsAskedTo(event).has(teamId));
    return asked.flatMap((event) => {
      const places = this.invited.get(event.eventFixtureId);
      const known = places?.get(userAccountId);
      const { roleInTeam, player } = placeOf(event, member);
      if (!places || !known || ['Guest', roleInTeam].includes(known.roleInTeam)) return [];

      places.set(userAccountId, { ...known, roleInTeam, player });
      const changed = sameWith(event, Date.now());
      this.events.set(event.eventFixtureId, changed);
      return changed;
    });
  }

  /**
   * Removes people from the future events of a team that they have left, or if the club has to accept them again.
   * Guests stay, and so do people who have paid or are on another invited team.
   */
  withdraw(
    members: readonly Member[],
    teamId: number,
  ): { event: KeptEvent; left: Member[]; picked: Member[] }[] {
    const sold = soldPlacesByEvent(this);
    return this.planned.flatMap((event) => {
      const teams = this.teamsAskedTo(event);
      if (!teams.has(teamId)) return [];

      const places = this.placesOf(event);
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
      const changed = sameWith(event, Date.now());
      this.events.set(event.eventFixtureId, changed);
      return { event: changed, left, picked };
    });
  }

  /** Moves all answers and places of somebody to their other account. */
  handOn(from: number, to: number): void {
    for (const [eventFixtureId, places] of this.invited) {
      const place = places.get(from);
      const event = this.events.get(eventFixtureId);
      if (!place || !event) continue;
      const { eventUserId } = placeOf(event, { userAccountId: to, roles: [] });
      places.delete(from);
      places.set(to, { ...place, eventUserId, userAccountId: to });
      this.events.set(eventFixtureId, { ...event, editedDate: Date.now() });
    }
  }

  /** Removes somebody who has left the club from all future events, unless they have paid. */
  leaveClub(userAccountId: number, left?: Member): void {
    const sold = soldPlacesByEvent(this);
    for (const event of this.planned) {
      const { eventFixtureId, creatorId } = event;
      if (creatorId === userAccountId) {
        this.handToTeam(event);
      }
      if (sold.get(eventFixtureId)?.paymentTimes.get(userAccountId)) continue;
      const places = this.invited.get(eventFixtureId);
      const isPicked = isSelected(places?.get(userAccountId));
      places?.delete(userAccountId);
      if (isPicked && left) {
        tellOfLoss(this, event, [left]);
      }
    }
  }

  /**
   * Removes an event’s creator after they have left. If nobody else may manage it, all managers of its teams can do so
   * from now on.
   */
  handToTeam(event: KeptEvent): void {
    const { eventFixtureId, creatorId, responseOptions } = event;
    const isLeft = [...this.placesOf(event).values()].some(
      ({ userAccountId, userType }) => userAccountId !== creatorId && /manager/i.test(userType ?? ''),
    );
    const isOpened = !!responseOptions?.limitManagers && !isLeft;
    this.events.set(eventFixtureId, {
      ...sameWith(event, Date.now()),
      creatorId: 0,
      ...(isOpened && { responseOptions: { ...responseOptions, limitManagers: false } }),
    });
  }

  /** All events that are still to come. */
  get planned(): KeptEvent[] {
    return [...this.events.values()].filter((event) => isExistingEvent(event) && isUpcoming(event));
  }

  private teamsAskedTo(event: KeptEvent): ReadonlySet<number> {
    const { contactLabelIds } = event;
    return new Set(isForAll(event) ? withThoseBelow(this, contactLabelIds) : contactLabelIds);
  }

  /**
   * Whether invited people can see an event. They see a draft once its team has been selected and the event is close.
   */
  isVisibleToInvitees(event: KeptEvent): boolean {
    const isDraft = !!event.publishOptions?.draftEvent;
    return !isDraft || isVisibleToInvitees(event, [...this.placesOf(event).values()]);
  }

  /** Whether a member is invited. This is faster than `placesOf`, because it creates no made-up answers. */
  isInvited(event: KeptEvent, { userAccountId, roles, waiting }: Member): boolean {
    const known = this.invited.get(event.eventFixtureId);
    if (known) return known.has(userAccountId);
    if (waiting || !roles.length) return false;

    const { contactLabelIds } = event;
    const asked = isForAll(event) ? withThoseBelow(this, contactLabelIds) : contactLabelIds;
    return roles.some(({ teamId }) => asked.includes(teamId));
  }
}

const isForAll = ({ eventType }: KeptEvent) => eventType === 'Social';

const calendars = areaState((world) => {
  const clubs = new Map<string, Calendar>();
  world.memberLeftListeners.push((club, userAccountId, left) =>
    clubs.get(club)?.leaveClub(userAccountId, left),
  );
  const of = (club: string): Calendar => {
    const known = clubs.get(club);
    if (known) return known;

    const calendar = new Calendar(world, club);
    clubs.set(club, calendar);
    if (world.isDemo(club)) {
      demoCalendar(calendar);
    }
    calendar.lastRoleId = world.nextId('addressLabel');
    return calendar;
  };
  return { clubs, of };
});

export const calendarOf = (world: World, club: string): Calendar => calendars(world).of(club);

/** The calendars that somebody has used since the start. */
export const knownCalendars = (world: World): Calendar[] => [...calendars(world).clubs.values()];

/** Finds the venue with a printed check-in code, in any club. */
export function venueAt(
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
export function inviteToPlanned(world: World, member: Member, teamIds: readonly number[]): void {
  if (member.waiting) return;
  const { club, userAccountId, guardianIds } = member;
  for (const teamId of teamIds) {
    const calendar = calendarOf(world, club);
    for (const event of calendar.inviteNewcomer(member, teamId)) {
      if (!calendar.isVisibleToInvitees(event)) continue;
      world.push('saveEvent', club, { eventFixture: told(event) }, [userAccountId, ...guardianIds]);
    }
  }
}

/** Removes members who have left a team, or have to wait for the club again, from the team’s future events. */
export function withdrawFromPlanned(
  world: World,
  club: string,
  members: readonly Member[],
  teamId: number,
): void {
  const calendar = calendarOf(world, club);
  for (const member of members) {
    endPlanning(world, club, member, teamId);
  }
  for (const { event, left, picked } of calendar.withdraw(members, teamId)) {
    leaveChat(
      calendar,
      event,
      left.map(({ userAccountId }) => userAccountId),
    );
    takeBackQuestions(calendar, event, familyOf(left));
    tellOfPlaces(calendar, event, left);
    tellOfLoss(calendar, event, picked);
  }
}

/** Updates the team’s future events after a member’s role in it has changed. */
export function changeInPlanned(world: World, member: Member, teamId: number): void {
  const calendar = calendarOf(world, member.club);
  endPlanning(world, member.club, member, teamId);
  for (const event of calendar.changeRole(member, teamId)) {
    tellOfPlaces(calendar, event, [member]);
  }
}

const familyOf = (members: readonly Member[]) =>
  members.flatMap(({ userAccountId, guardianIds }) => [userAccountId, ...guardianIds]);

function tellOfPlaces(calendar: Calendar, event: KeptEvent, members: readonly Member[]): void {
  const { world, club } = calendar;
  const family = calendar.isVisibleToInvitees(event) ? familyOf(members) : [];
  const people = [...family, ...managersOf(world, club, event)];
  world.push('pushEventUpdate', club, { eventFixture: told(event) }, people);
}

/** If somebody no longer manages a team, they also stop managing the events that they created for it. */
function endPlanning(world: World, club: string, { userAccountId }: Member, teamId: number): void {
  const calendar = calendarOf(world, club);
  for (const event of calendar.planned) {
    const { creatorId, contactLabelIds } = event;
    const isTheirs = creatorId === userAccountId && contactLabelIds.includes(teamId);
    if (!isTheirs || contactLabelIds.some((id) => world.canManageTeam(club, userAccountId, id))) continue;
    calendar.handToTeam(event);
  }
}

/**
 * Whether somebody manages an event: as an administrator or fixture secretary, as its creator, as a manager of its
 * teams, or because they were made a manager of this event.
 */
export function runs({ world, club }: Place, event: KeptEvent, userId: number): boolean {
  const member = world.membership(club, userId);
  return (
    (!!member && canManageAllEvents(officeOf(world, member))) ||
    event.creatorId === userId ||
    event.contactLabelIds.some((teamId) => world.canManageTeam(club, userId, teamId)) ||
    /manager/i.test(calendarOf(world, club).placesOf(event).get(userId)?.userType ?? '')
  );
}

/** Whether somebody has all matches in their calendar, even without being invited. */
export const follows = (world: World, member: Member, { eventType }: KeptEvent): boolean =>
  eventType === 'Fixture' && canSeeAllFixtures(officeOf(world, member));

const officeOf = (world: World, { isAdministrator, addressId }: Member) => ({
  voucherAdministrator: isAdministrator,
  address: directoryOf(world).addresses.get(addressId),
});

export const managersOf = (world: World, club: string, event: KeptEvent): number[] =>
  world
    .members(club)
    .map(({ userAccountId }) => userAccountId)
    .filter((id) => runs({ world, club }, event, id));

/**
 * Removes a team from all future events. Events that are only for this team are deleted, and past events stay as they
 * are.
 */
export function endTeam(world: World, club: string, teamId: number, leave: () => void): void {
  const calendar = calendarOf(world, club);
  const { events } = calendar;
  const ofTeam = () => calendar.planned.filter(({ contactLabelIds }) => contactLabelIds.includes(teamId));
  const editedDate = Date.now();
  const own = ofTeam().filter(({ contactLabelIds }) => contactLabelIds.length === 1);
  const ids = new Set(own.map(({ eventFixtureId }) => eventFixtureId));
  for (const event of own) {
    const ended = { ...event, deletedDate: editedDate, editedDate };
    events.set(event.eventFixtureId, ended);
    takeBackQuestions(calendar, ended);
    const invited = calendar.isVisibleToInvitees(event) ? [...calendar.placesOf(event).keys()] : [];
    const parents = invited.flatMap((id) => world.membership(club, id)?.guardianIds ?? []);
    const people = [...invited, ...parents, ...managersOf(world, club, event)];
    world.push('saveEvent', club, { eventFixture: told(ended) }, people);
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
export const sharedOf = areaState(() => new Set<number>());

/** The events of a club by their id. */
export const eventsOf =
  (world: World) =>
  (club: string): Map<number, KeptEvent> =>
    calendarOf(world, club).events;

/** Connects an event with the chat of its selected team. */
export function linkChat({ world, club }: Place, eventFixtureId: number, conversationId: number): void {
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
export function leaveChat({ world, club }: Place, event: KeptEvent, userIds: readonly number[]): void {
  const chats = chatsOf(world);
  const chat = chats.all.get(event.conversationMap?.SelectedTeam ?? 0);
  if (!chat || !isUpcoming(event)) return;

  const places = calendarOf(world, club).placesOf(event);
  const stays = (id: number) => isSelected(places.get(id)) || runs({ world, club }, event, id);
  for (const id of userIds) {
    chats.leaveMatch(chat, id, stays);
  }
}

/** The ids of the people who are selected for an event. */
export function selectedFor({ world, club }: Place, eventFixtureId: number): number[] {
  const calendar = calendarOf(world, club);
  const event = calendar.events.get(eventFixtureId);
  const places = event ? [...calendar.placesOf(event).values()] : [];
  return places.filter(isSelected).map(({ userAccountId }) => userAccountId);
}

type Place = Pick<Calendar, 'world' | 'club'>;

/** The members of these teams, and with `below` also those of all teams below them. */
export function membersOn({ world, club }: Place, teamIds: readonly number[], below = false): Member[] {
  const asked = new Set(below ? withThoseBelow({ world, club }, teamIds) : teamIds);
  return world
    .members(club)
    .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => asked.has(teamId)));
}

export function withThoseBelow({ world, club }: Place, teamIds: readonly number[]): number[] {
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
export const bringsChild = (
  { eventType }: Pick<KeptEvent, 'eventType'>,
  { roleInTeam, userType }: EventUser,
): boolean => eventType !== 'Social' && roleInTeam === 'Guardian' && !userType;

/** The role because of which a member is invited. */
export const roleAt = (
  { contactLabelIds }: Pick<KeptEvent, 'contactLabelIds'>,
  { roles }: Pick<Member, 'roles'>,
) => roles.find(({ teamId }) => contactLabelIds.includes(teamId)) ?? roles[0];

/** A member’s entry in the list of an event, without an answer. */
export function placeOf(
  event: Pick<KeptEvent, 'eventFixtureId' | 'contactLabelIds'>,
  member: Pick<Member, 'userAccountId' | 'roles'>,
): EventUser {
  const { eventFixtureId } = event;
  const { userAccountId } = member;
  const role = roleAt(event, member);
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
