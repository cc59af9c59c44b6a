import {
  canManageEvent,
  deadlinePassed,
  freePlacesLeft,
  isDraftSelected,
  isExistingEvent,
  isForGroupsOnly,
  isSelected,
  sellsTickets,
} from '@common/events';
import { labelsById } from '@common/members';
import { canSeeAllFixtures } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { chatsOf } from '../chats/state';
import { labelsOf, View } from '../contacts/records';
import { refuseUnless, type Session, type UntrustedId } from '../handlers';
import { type SoldPlaces, soldPlaces } from '../payments/invoices/places';
import type { DeepReadonly } from '../record-access';
import type { Member } from '../world';
import { plainEvent } from './demo';
import { type Calendar, calendarOf, type KeptEvent, told } from './state';

/** What the person who asks may see and do in the club's calendar. */
export class EventView {
  readonly calendar: Calendar;
  readonly labels: Map<number, ContactLabel>;
  private readonly view: View;
  /** The person and their children. */
  private readonly family: Member[];
  private sold?: Map<number, SoldPlaces>;

  /** Somebody sits there. What is drawn for all, or stands in a page, sees what everybody may. */
  private readonly isPerson: boolean;
  /** Whoever reads the page's source has its key. */
  private readonly isInPage: boolean;

  constructor(private readonly session: Session) {
    this.isPerson = !session.pass || session.pass.purpose === 'assume';
    this.isInPage = !!session.pass && !session.pass.purpose && !session.pass.eventFixtureId;
    this.calendar = calendarOf(session.world, session.club);
    this.labels = labelsById(labelsOf(session.world, session.club));
    this.view = new View(session);
    this.family = session.world
      .members(session.club)
      .filter(({ userAccountId }) => this.isPerson && session.canActFor(userAccountId));
  }

  /** The door to the events of a club, to read them. */
  find(named: UntrustedId | number): DeepReadonly<KeptEvent> {
    return this.open(named) as DeepReadonly<KeptEvent>;
  }

  private open(named: UntrustedId | number): KeptEvent {
    const event = this.calendar.events.get(Number(named));
    refuseUnless(event && !this.session.member.waiting && this.sees(event), 'There is no such event');
    return event;
  }

  /** All of which the person may know, to look there for what a request names. */
  seen(): KeptEvent[] {
    return [...this.calendar.events.values()].filter((event) => this.sees(event));
  }

  /** For what only those do who manage the event. */
  managed(named: UntrustedId | number): KeptEvent {
    const event = this.open(named);
    refuseUnless(isExistingEvent(event), 'This event was deleted');
    refuseUnless(this.manages(event), 'Only managers of the team can do this');
    return event;
  }

  /** For who marks who is there, which a manager may have asked somebody to do. */
  registered(named: UntrustedId | number): KeptEvent {
    const event = this.open(named);
    return isExistingEvent(event) && this.helps(event) ? event : this.managed(named);
  }

  /** May write what the club's website tells of the event. */
  reports(event: KeptEvent): boolean {
    return this.manages(event) || this.wasSent(event, `editreport:events/reports/${event.eventFixtureId}"`);
  }

  private helps(event: KeptEvent): boolean {
    if (!this.isPerson) return false;
    const link = `/app/events/register/${event.eventFixtureId}"`;
    return event.eventType !== 'Fixture' && this.wasSent(event, link);
  }

  /** Somebody who manages the event sent the person this link. */
  private wasSent(event: KeptEvent, link: string): boolean {
    const { world, userId } = this.session;
    return [...chatsOf(world).all.values()].some(
      ({ members, messages }) =>
        members.some(({ userAccountId }) => userAccountId === userId) &&
        messages.some(
          ({ message, userAccountId }) => message.includes(link) && this.isManagedBy(event, userAccountId),
        ),
    );
  }

  /** Who is kept from managing it can't hand that on. */
  private isManagedBy(event: KeptEvent, userAccountId: number): boolean {
    const { world, club } = this.session;
    const isHere = !!world.membership(club, userAccountId);
    return isHere && new EventView(this.session.as(userAccountId)).manages(event);
  }

  manages(event: KeptEvent): boolean {
    if (!this.isPerson) return false;
    // Most people have no part in most events, and looking there is slow in a large club.
    const own = this.calendar.isInvited(event, this.session.member) && this.own(event);
    return canManageEvent(event, this.view.me, this.labels, own || null);
  }

  managesTeams(contactLabelIds: readonly number[], eventType: KeptEvent['eventType']): boolean {
    const event = { eventType, creatorId: -1, contactLabelIds: [...contactLabelIds] };
    return this.isPerson && canManageEvent(event, this.view.me, this.labels);
  }

  /** Whether it belongs into the person's own calendar. */
  concerns(event: KeptEvent): boolean {
    return this.isAsked(event) || this.manages(event) || this.follows(event);
  }

  /** It was in their calendar, as that of who is invited or of a parent. */
  hasLeft(event: KeptEvent): boolean {
    return this.family.some((member) => this.calendar.wasInvited(event, member));
  }

  /** Some see the matches of every team, without a part in them. */
  private follows({ eventType }: KeptEvent): boolean {
    return this.isPerson && eventType === 'Fixture' && canSeeAllFixtures(this.view.me);
  }

  private isAsked(event: KeptEvent): boolean {
    return this.family.some((member) => this.calendar.isInvited(event, member));
  }

  /** Drafts are for those who make them. Who is invited finds out when the time comes. */
  sees(event: KeptEvent): boolean {
    const { eventFixtureId, publishOptions } = event;
    if (this.isInPage && isForGroupsOnly(event, [...this.labels.values()])) return false;
    if (!publishOptions?.draftEvent || eventFixtureId === this.session.pass?.eventFixtureId) return true;
    return this.manages(event) || (this.isAsked(event) && this.calendar.isVisibleToInvitees(event));
  }

  show(event: KeptEvent): EventFixture {
    const invited = this.isPerson && this.calendar.isInvited(event, this.session.member);
    const own = (invited && this.own(event)) || null;
    const place = own && !this.manages(event) ? asTold(own) : own;
    const spacesTaken = this.salesOf(event)?.taken ?? this.unseenPlaces(event);
    return {
      ...told(event),
      spacesTaken,
      eventUserStatus: place && this.withPayment(event, place),
      ...(this.isInPage && forEverybody(event)),
    };
  }

  /** How many places without a price others have, for who isn't told what they answered. */
  private unseenPlaces(event: KeptEvent): number {
    const { responseOptions, publishOptions } = event;
    if (!responseOptions?.spaces || publishOptions?.availabilityVisible !== false) return 0;
    if (this.manages(event) || this.helps(event)) return 0;
    return [...this.calendar.placesOf(event).values()].filter(
      ({ responseType, userAccountId }) => responseType === 'Yes' && !this.session.canActFor(userAccountId),
    ).length;
  }

  /** What a device that knows the event already is sent while it may not know it. */
  hidden({ eventFixtureId, addressBookId, eventType, startDate, editedDate }: KeptEvent): EventFixture {
    const known = { eventFixtureId, addressBookId, eventType, startDate, editedDate, creatorId: -1 };
    return { ...told({ ...plainEvent, ...known }), contactLabelIds: [], deletedDate: editedDate };
  }

  /**
   * Somebody's place, with the day for which they answered if it is another one now, and what was paid for it where that is
   * the business of who asks.
   */
  private withPayment(event: KeptEvent, kept: EventUser): EventUser {
    const answeredFor = this.calendar.answeredFor(event, kept);
    const place = answeredFor ? { ...kept, answeredFor } : kept;
    const paid = this.session.canActFor(place.userAccountId)
      ? this.salesOf(event)?.paid.get(place.userAccountId)
      : undefined;
    return paid === undefined ? place : { ...place, paid };
  }

  /** Somebody's place as who asks may know it. */
  shownPlace(event: KeptEvent, place: EventUser): EventUser {
    if (this.manages(event)) return this.withPayment(event, place);
    const shown = this.helps(event) ? place : asTold(place);
    return this.withPayment(event, this.withoutReason(shown));
  }

  /** Why somebody can't come is read by who runs the event, and by their family. */
  private withoutReason(place: EventUser): EventUser {
    return this.session.canActFor(place.userAccountId) ? place : { ...place, responseMessage: '' };
  }

  /** Looked up once for all events of a request, and only where one sells places. */
  private salesOf(event: KeptEvent): SoldPlaces | undefined {
    if (!sellsTickets(event)) return undefined;
    this.sold ??= soldPlaces(this.session, true);
    return this.sold.get(event.eventFixtureId);
  }

  /**
   * What others answered is for managers, and, unless the event hides it, for who is invited and their families, but not why.
   * Everybody else learns who plays, and how many come.
   */
  invited(event: KeptEvent): EventUser[] {
    const places = [...this.calendar.placesOf(event).values()].map((place) => this.withPayment(event, place));
    if (this.manages(event)) return places;
    if (this.helps(event)) return places.map((place) => this.withoutReason(place));

    const { availabilityVisible = true, teamsheetVisible = false } = event.publishOptions ?? {};
    const shown = places.map((place) => {
      if (this.family.some(({ userAccountId }) => userAccountId === place.userAccountId))
        return asTold(place);
      return {
        ...asTold(place),
        lastViewedDate: -1,
        responseMessage: '',
        ...(!availabilityVisible && { responseType: null, respondedDate: -1 }),
        ...(!teamsheetVisible && { selected: -1, acknowledgedSelection: -1 }),
      };
    });
    return this.isAsked(event) ? shown : withoutAnswers(shown);
  }

  place(event: KeptEvent, named: UntrustedId): EventUser {
    const place = this.calendar.placesOf(event).get(Number(named));
    refuseUnless(place, 'This person is not invited');
    return place;
  }

  /** Says no to an answer that comes too late, or for a place that is taken. */
  insistMayAnswer(event: KeptEvent, place: EventUser, answer: EventUser['responseType']): void {
    refuseUnless(isExistingEvent(event), 'This event was deleted');
    // A note changes no answer.
    const isSame = !!answer && answer === place.responseType && !this.calendar.answeredFor(event, place);
    if (isSame || this.manages(event)) return;

    refuseUnless(!deadlinePassed(event), 'It is too late to answer. Please ask a manager of the team.');
    refuseUnless(
      !isSelected(place) || event.eventType !== 'Fixture',
      'Already in the team. Please ask a manager.',
    );
    if (answer !== 'Yes' || place.responseType === 'Yes') return;

    const places = [...this.calendar.placesOf(event).values()];
    refuseUnless(freePlacesLeft(event, places) !== 0, 'Somebody was faster: all places are taken');
    const hasPaid = !!this.salesOf(event)?.paid.get(place.userAccountId);
    refuseUnless(!event.requiresPrepayment || hasPaid, 'The place has to be paid for first');
  }

  private own(event: KeptEvent): EventUser | undefined {
    return this.calendar.placesOf(event).get(this.session.userId);
  }
}

/** Notes are for the members. They alone say that a match was abandoned or conceded. */
const forEverybody = ({ notes }: KeptEvent): Partial<EventFixture> => ({
  notes: /Abandoned|Conceded/.exec(notes ?? '')?.[0] ?? '',
  notificationText: '',
});

/** Until a team is published, only its managers know who is picked, and for what. */
export const asTold = (place: EventUser): EventUser => ({
  ...place,
  ...(isDraftSelected(place) && { draftSelection: -1, position: isSelected(place) ? place.position : '' }),
});

/** The team by name, and what all others answered without theirs. */
function withoutAnswers(places: EventUser[]): EventUser[] {
  const withheld = { responseMessage: '', respondedDate: -1, acknowledgedSelection: -1, lastViewedDate: -1 };
  const team = places.filter(isSelected).map((place) => ({
    ...place,
    ...withheld,
    responseType: place.responseType === 'Yes' ? place.responseType : null,
  }));
  const answers = places.filter((place) => !isSelected(place));
  // In the order of the answers nobody finds the order of the names.
  const order = ({ responseType, answeredFor }: EventUser) => `${responseType} ${answeredFor}`;
  answers.sort((one, other) => order(one).localeCompare(order(other)));
  const others = answers.map(({ responseType, answeredFor }, index) => ({
    eventUserId: -index - 1,
    userAccountId: -index - 1,
    responseType,
    answeredFor,
    selected: -1,
    eventFixtureId: places[0]?.eventFixtureId ?? 0,
  }));
  return [...team, ...others];
}
