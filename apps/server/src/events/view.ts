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
import { type SoldPlaces, soldPlacesByEvent } from '../payments/invoices/places';
import type { DeepReadonly } from '../record-access';
import type { Member } from '../world';
import { plainEvent } from './demo';
import { type Calendar, calendarOf, type KeptEvent, told } from './state';

/** What the signed-in person may see and do in the club’s calendar. */
export class EventView {
  readonly calendar: Calendar;
  readonly labels: Map<number, ContactLabel>;
  private readonly view: View;
  /** The person and their dependants. */
  private readonly family: Member[];
  private sold?: Map<number, SoldPlaces>;

  /**
   * Whether a person is using the app. Otherwise, a page is being drawn for everybody, and shows only what everybody
   * may see.
   */
  private readonly isPerson: boolean;
  /**
   * Whether the request comes from a calendar that is part of a public page. Anybody can find the calendar’s pass in
   * the source of that page.
   */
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

  /** Opens an event for reading. */
  find(named: UntrustedId | number): DeepReadonly<KeptEvent> {
    return this.open(named) as DeepReadonly<KeptEvent>;
  }

  private open(named: UntrustedId | number): KeptEvent {
    const event = this.calendar.events.get(Number(named));
    refuseUnless(event && !this.session.member.waiting && this.sees(event), 'We can’t find this event');
    return event;
  }

  /** All events that the person may see. Look up ids from a request in this list. */
  seen(): KeptEvent[] {
    return [...this.calendar.events.values()].filter((event) => this.sees(event));
  }

  /** Opens an event that the person manages. */
  managed(named: UntrustedId | number): KeptEvent {
    const event = this.open(named);
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    refuseUnless(this.manages(event), 'Only managers of the team can do this');
    return event;
  }

  /** Opens an event to mark who is present. Managers can also ask somebody else to do this. */
  registered(named: UntrustedId | number): KeptEvent {
    const event = this.open(named);
    return isExistingEvent(event) && this.helps(event) ? event : this.managed(named);
  }

  /** Whether the person may write the report about the event on the club’s website. */
  reports(event: KeptEvent): boolean {
    return this.manages(event) || this.wasSent(event, `editreport:events/reports/${event.eventFixtureId}"`);
  }

  private helps(event: KeptEvent): boolean {
    if (!this.isPerson) return false;
    const link = `/app/events/register/${event.eventFixtureId}"`;
    return event.eventType !== 'Fixture' && this.wasSent(event, link);
  }

  /** Whether somebody who manages the event has sent the person this link in a chat. */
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

  /** Whether a member manages the event. Only then can they pass on a task to others. */
  private isManagedBy(event: KeptEvent, userAccountId: number): boolean {
    const { world, club } = this.session;
    const isHere = !!world.membership(club, userAccountId);
    return isHere && new EventView(this.session.forMember(userAccountId)).manages(event);
  }

  manages(event: KeptEvent): boolean {
    if (!this.isPerson) return false;
    // Check this first, because it is faster. In a large club, most people aren’t invited to most events.
    const own = this.calendar.isInvited(event, this.session.member) && this.own(event);
    return canManageEvent(event, this.view.me, this.labels, own || null);
  }

  managesTeams(contactLabelIds: readonly number[], eventType: KeptEvent['eventType']): boolean {
    const event = { eventType, creatorId: -1, contactLabelIds: [...contactLabelIds] };
    return this.isPerson && canManageEvent(event, this.view.me, this.labels);
  }

  /** Whether the event is in the person’s own calendar. */
  concerns(event: KeptEvent): boolean {
    return this.isAsked(event) || this.manages(event) || this.follows(event);
  }

  /** Whether the person or one of their dependants was invited before. */
  hasLeft(event: KeptEvent): boolean {
    return this.family.some((member) => this.calendar.wasInvited(event, member));
  }

  /** Whether the person sees all matches without being invited. */
  private follows({ eventType }: KeptEvent): boolean {
    return this.isPerson && eventType === 'Fixture' && canSeeAllFixtures(this.view.me);
  }

  private isAsked(event: KeptEvent): boolean {
    return this.family.some((member) => this.calendar.isInvited(event, member));
  }

  /** Whether the person may see the event. Drafts are for managers, until they become visible to invited people. */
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
    const spacesTaken = this.salesOf(event)?.takenCount ?? this.unseenPlaces(event);
    return {
      ...told(event),
      spacesTaken,
      eventUserStatus: place && this.withPayment(event, place),
      ...(this.isInPage && forEverybody(event)),
    };
  }

  /** How many people outside the family are coming, for people who can’t see the answers. */
  private unseenPlaces(event: KeptEvent): number {
    const { responseOptions, publishOptions } = event;
    if (!responseOptions?.spaces || publishOptions?.availabilityVisible !== false) return 0;
    if (this.manages(event) || this.helps(event)) return 0;
    return [...this.calendar.placesOf(event).values()].filter(
      ({ responseType, userAccountId }) => responseType === 'Yes' && !this.session.canActFor(userAccountId),
    ).length;
  }

  /** Replaces an event on a device that may no longer show it. It contains nothing but the id and date. */
  hidden({ eventFixtureId, addressBookId, eventType, startDate, editedDate }: KeptEvent): EventFixture {
    const known = { eventFixtureId, addressBookId, eventType, startDate, editedDate, creatorId: -1 };
    return { ...told({ ...plainEvent, ...known }), contactLabelIds: [], deletedDate: editedDate };
  }

  /**
   * Adds the day for which somebody answered, if the event has moved since. The person’s own family also sees what was
   * paid.
   */
  private withPayment(event: KeptEvent, kept: EventUser): EventUser {
    const answeredFor = this.calendar.answeredFor(event, kept);
    const place = answeredFor ? { ...kept, answeredFor } : kept;
    const paid = this.session.canActFor(place.userAccountId)
      ? this.salesOf(event)?.paymentTimes.get(place.userAccountId)
      : undefined;
    return paid === undefined ? place : { ...place, paid };
  }

  /** Somebody’s entry in the list, with only what the signed-in person may see. */
  shownPlace(event: KeptEvent, place: EventUser): EventUser {
    if (this.manages(event)) return this.withPayment(event, place);
    const shown = this.helps(event) ? place : asTold(place);
    return this.withPayment(event, this.withoutReason(shown));
  }

  /** Removes the reason for an answer, which is only for managers and the family. */
  private withoutReason(place: EventUser): EventUser {
    return this.session.canActFor(place.userAccountId) ? place : { ...place, responseMessage: '' };
  }

  /**
   * The tickets sold for an event. They are counted once for all events of a request, and only if an event sells
   * tickets.
   */
  private salesOf(event: KeptEvent): SoldPlaces | undefined {
    if (!sellsTickets(event)) return undefined;
    this.sold ??= soldPlacesByEvent(this.session, true);
    return this.sold.get(event.eventFixtureId);
  }

  /**
   * The invited people. Managers see everything. Invited people and their families see the answers without reasons,
   * unless the event hides them. Everybody else sees who is selected, and how many people have answered.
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
    refuseUnless(place, 'This person isn’t invited');
    return place;
  }

  /** Refuses an answer that is too late, or if all places are taken. */
  insistMayAnswer(event: KeptEvent, place: EventUser, answer: EventUser['responseType']): void {
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    // People may always change only the message and keep the same answer.
    const isSame = !!answer && answer === place.responseType && !this.calendar.answeredFor(event, place);
    if (isSame || this.manages(event)) return;

    refuseUnless(!deadlinePassed(event), 'It’s too late to answer. Please ask a manager of the team.');
    refuseUnless(
      !isSelected(place) || event.eventType !== 'Fixture',
      'This player is already in the team. Please ask a manager.',
    );
    if (answer !== 'Yes' || place.responseType === 'Yes') return;

    const places = [...this.calendar.placesOf(event).values()];
    refuseUnless(freePlacesLeft(event, places) !== 0, 'Sorry, somebody else has just taken the last place');
    const hasPaid = !!this.salesOf(event)?.paymentTimes.get(place.userAccountId);
    refuseUnless(!event.requiresPrepayment || hasPaid, 'The place has to be paid for first');
  }

  private own(event: KeptEvent): EventUser | undefined {
    return this.calendar.placesOf(event).get(this.session.userId);
  }
}

/** Removes the notes for members. Only whether a match was abandoned or conceded is public. */
const forEverybody = ({ notes }: KeptEvent): Partial<EventFixture> => ({
  notes: /Abandoned|Conceded/.exec(notes ?? '')?.[0] ?? '',
  notificationText: '',
});

/** Hides who is in the draft of a team. Only managers may know this before the team is confirmed. */
export const asTold = (place: EventUser): EventUser => ({
  ...place,
  ...(isDraftSelected(place) && { draftSelection: -1, position: isSelected(place) ? place.position : '' }),
});

/** Returns the selected team by name, and all other answers without names. */
function withoutAnswers(places: EventUser[]): EventUser[] {
  const withheld = { responseMessage: '', respondedDate: -1, acknowledgedSelection: -1, lastViewedDate: -1 };
  const team = places.filter(isSelected).map((place) => ({
    ...place,
    ...withheld,
    responseType: place.responseType === 'Yes' ? place.responseType : null,
  }));
  const answers = places.filter((place) => !isSelected(place));
  // Sort the answers. In their original order, people could guess who gave which one.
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
