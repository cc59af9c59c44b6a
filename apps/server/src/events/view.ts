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
import { labelsOf, MemberView } from '../contacts/records';
import { refuseUnless, type Session, type UntrustedId } from '../handlers';
import { type SoldPlaces, soldPlacesByEvent } from '../payments/invoices/places';
import type { DeepReadonly } from '../record-access';
import type { Member } from '../world';
import { defaultEvent } from './demo';
import { type Calendar, calendarOf, sendableEvent, type StoredEvent } from './state';

/** What the signed-in person may see and do in the club’s calendar. */
export class EventView {
  readonly calendar: Calendar;
  readonly labels: Map<number, ContactLabel>;
  private readonly memberView: MemberView;
  /** The person and their dependants. */
  private readonly family: Member[];
  private salesByEvent?: Map<number, SoldPlaces>;

  /**
   * Whether a person is using the app. Otherwise, a page is being drawn for everybody, and shows only what everybody
   * may see.
   */
  private readonly isForPerson: boolean;
  /**
   * Whether the request comes from a calendar that is part of a public page. Anybody can find the calendar’s pass in
   * the source of that page.
   */
  private readonly isForPublicPage: boolean;

  constructor(private readonly session: Session) {
    this.isForPerson = !session.pass || session.pass.purpose === 'assume';
    this.isForPublicPage = !!session.pass && !session.pass.purpose && !session.pass.eventFixtureId;
    this.calendar = calendarOf(session.world, session.club);
    this.labels = labelsById(labelsOf(session.world, session.club));
    this.memberView = new MemberView(session);
    this.family = session.world
      .members(session.club)
      .filter(({ userAccountId }) => this.isForPerson && session.canActFor(userAccountId));
  }

  /** Opens an event for reading. */
  find(named: UntrustedId | number): DeepReadonly<StoredEvent> {
    return this.findVisible(named) as DeepReadonly<StoredEvent>;
  }

  private findVisible(named: UntrustedId | number): StoredEvent {
    const event = this.calendar.events.get(Number(named));
    refuseUnless(event && !this.session.member.waiting && this.canSee(event), 'We can’t find this event');
    return event;
  }

  /** All events that the person may see. Look up ids from a request in this list. */
  visibleEvents(): StoredEvent[] {
    return [...this.calendar.events.values()].filter((event) => this.canSee(event));
  }

  /** Opens an event that the person manages. */
  findManaged(named: UntrustedId | number): StoredEvent {
    const event = this.findVisible(named);
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    refuseUnless(this.canManage(event), 'Only managers of the team can do this');
    return event;
  }

  /** Opens an event to mark who is present. Managers can also ask somebody else to do this. */
  findToMarkPresence(named: UntrustedId | number): StoredEvent {
    const event = this.findVisible(named);
    return isExistingEvent(event) && this.isAskedToMarkPresence(event) ? event : this.findManaged(named);
  }

  /** Whether the person may write the report about the event on the club’s website. */
  canWriteReport(event: StoredEvent): boolean {
    return (
      this.canManage(event) || this.wasSentLink(event, `editreport:events/reports/${event.eventFixtureId}"`)
    );
  }

  private isAskedToMarkPresence(event: StoredEvent): boolean {
    if (!this.isForPerson) return false;
    const link = `/app/events/register/${event.eventFixtureId}"`;
    return event.eventType !== 'Fixture' && this.wasSentLink(event, link);
  }

  /** Whether somebody who manages the event has sent the person this link in a chat. */
  private wasSentLink(event: StoredEvent, link: string): boolean {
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
  private isManagedBy(event: StoredEvent, userAccountId: number): boolean {
    const { world, club } = this.session;
    const isHere = !!world.membership(club, userAccountId);
    return isHere && new EventView(this.session.forMember(userAccountId)).canManage(event);
  }

  canManage(event: StoredEvent): boolean {
    if (!this.isForPerson) return false;
    // Check this first, because it is faster. In a large club, most people aren’t invited to most events.
    const own = this.calendar.isInvited(event, this.session.member) && this.ownInviteeOf(event);
    return canManageEvent(event, this.memberView.ownContact, this.labels, own || null);
  }

  canManageTeams(contactLabelIds: readonly number[], eventType: StoredEvent['eventType']): boolean {
    const event = { eventType, creatorId: -1, contactLabelIds: [...contactLabelIds] };
    return this.isForPerson && canManageEvent(event, this.memberView.ownContact, this.labels);
  }

  /** Whether the event is in the person’s own calendar. */
  isInOwnCalendar(event: StoredEvent): boolean {
    return this.isFamilyInvited(event) || this.canManage(event) || this.followsMatch(event);
  }

  /** Whether the person or one of their dependants was invited before. */
  wasFamilyInvited(event: StoredEvent): boolean {
    return this.family.some((member) => this.calendar.wasInvited(event, member));
  }

  /** Whether the person sees all matches without being invited. */
  private followsMatch({ eventType }: StoredEvent): boolean {
    return this.isForPerson && eventType === 'Fixture' && canSeeAllFixtures(this.memberView.ownContact);
  }

  private isFamilyInvited(event: StoredEvent): boolean {
    return this.family.some((member) => this.calendar.isInvited(event, member));
  }

  /** Whether the person may see the event. Drafts are for managers, until they become visible to invited people. */
  canSee(event: StoredEvent): boolean {
    const { eventFixtureId, publishOptions } = event;
    if (this.isForPublicPage && isForGroupsOnly(event, [...this.labels.values()])) return false;
    if (!publishOptions?.draftEvent || eventFixtureId === this.session.pass?.eventFixtureId) return true;
    return this.canManage(event) || (this.isFamilyInvited(event) && this.calendar.isVisibleToInvitees(event));
  }

  show(event: StoredEvent): EventFixture {
    const invited = this.isForPerson && this.calendar.isInvited(event, this.session.member);
    const own = (invited && this.ownInviteeOf(event)) || null;
    const place = own && !this.canManage(event) ? withoutDraftSelection(own) : own;
    const spacesTaken = this.ticketSalesOf(event)?.takenCount ?? this.countHiddenAcceptances(event);
    return {
      ...sendableEvent(event),
      spacesTaken,
      eventUserStatus: place && this.withComputedFields(event, place),
      ...(this.isForPublicPage && publicFieldsOf(event)),
    };
  }

  /** How many people outside the family are coming, for people who can’t see the answers. */
  private countHiddenAcceptances(event: StoredEvent): number {
    const { responseOptions, publishOptions } = event;
    if (!responseOptions?.spaces || publishOptions?.availabilityVisible !== false) return 0;
    if (this.canManage(event) || this.isAskedToMarkPresence(event)) return 0;
    return [...this.calendar.inviteesOf(event).values()].filter(
      ({ responseType, userAccountId }) => responseType === 'Yes' && !this.session.canActFor(userAccountId),
    ).length;
  }

  /** Replaces an event on a device that may no longer show it. It contains nothing but the id and date. */
  asDeleted({ eventFixtureId, addressBookId, eventType, startDate, editedDate }: StoredEvent): EventFixture {
    const known = { eventFixtureId, addressBookId, eventType, startDate, editedDate, creatorId: -1 };
    return { ...sendableEvent({ ...defaultEvent, ...known }), contactLabelIds: [], deletedDate: editedDate };
  }

  /**
   * Adds the day for which somebody answered, if the event has moved since. The person’s own family also sees what was
   * paid.
   */
  private withComputedFields(event: StoredEvent, kept: EventUser): EventUser {
    const answeredFor = this.calendar.startOfOutdatedAnswer(event, kept);
    const place = answeredFor ? { ...kept, answeredFor } : kept;
    const paid = this.session.canActFor(place.userAccountId)
      ? this.ticketSalesOf(event)?.paymentTimes.get(place.userAccountId)
      : undefined;
    return paid === undefined ? place : { ...place, paid };
  }

  /** Somebody’s entry in the list, with only what the signed-in person may see. */
  visibleInvitee(event: StoredEvent, place: EventUser): EventUser {
    if (this.canManage(event)) return this.withComputedFields(event, place);
    const shown = this.isAskedToMarkPresence(event) ? place : withoutDraftSelection(place);
    return this.withComputedFields(event, this.withoutMessage(shown));
  }

  /** Removes the reason for an answer, which is only for managers and the family. */
  private withoutMessage(place: EventUser): EventUser {
    return this.session.canActFor(place.userAccountId) ? place : { ...place, responseMessage: '' };
  }

  /**
   * The tickets sold for an event. They are counted once for all events of a request, and only if an event sells
   * tickets.
   */
  private ticketSalesOf(event: StoredEvent): SoldPlaces | undefined {
    if (!sellsTickets(event)) return undefined;
    this.salesByEvent ??= soldPlacesByEvent(this.session, true);
    return this.salesByEvent.get(event.eventFixtureId);
  }

  /**
   * The invited people. Managers see everything. Invited people and their families see the answers without reasons,
   * unless the event hides them. Everybody else sees who is selected, and how many people have answered.
   */
  visibleInvitees(event: StoredEvent): EventUser[] {
    const places = [...this.calendar.inviteesOf(event).values()].map((place) =>
      this.withComputedFields(event, place),
    );
    if (this.canManage(event)) return places;
    if (this.isAskedToMarkPresence(event)) return places.map((place) => this.withoutMessage(place));

    const { availabilityVisible = true, teamsheetVisible = false } = event.publishOptions ?? {};
    const shown = places.map((place) => {
      if (this.family.some(({ userAccountId }) => userAccountId === place.userAccountId))
        return withoutDraftSelection(place);
      return {
        ...withoutDraftSelection(place),
        lastViewedDate: -1,
        responseMessage: '',
        ...(!availabilityVisible && { responseType: null, respondedDate: -1 }),
        ...(!teamsheetVisible && { selected: -1, acknowledgedSelection: -1 }),
      };
    });
    return this.isFamilyInvited(event) ? shown : withAnonymousAnswers(shown);
  }

  findInvitee(event: StoredEvent, named: UntrustedId): EventUser {
    const place = this.calendar.inviteesOf(event).get(Number(named));
    refuseUnless(place, 'This person isn’t invited');
    return place;
  }

  /** Refuses an answer that is too late, or if all places are taken. */
  refuseUnlessCanAnswer(event: StoredEvent, place: EventUser, answer: EventUser['responseType']): void {
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    // People may always change only the message and keep the same answer.
    const isSame =
      !!answer && answer === place.responseType && !this.calendar.startOfOutdatedAnswer(event, place);
    if (isSame || this.canManage(event)) return;

    refuseUnless(!deadlinePassed(event), 'It’s too late to answer. Please ask a manager of the team.');
    refuseUnless(
      !isSelected(place) || event.eventType !== 'Fixture',
      'This player is already in the team. Please ask a manager.',
    );
    if (answer !== 'Yes' || place.responseType === 'Yes') return;

    const places = [...this.calendar.inviteesOf(event).values()];
    refuseUnless(freePlacesLeft(event, places) !== 0, 'Sorry, somebody else has just taken the last place');
    const hasPaid = !!this.ticketSalesOf(event)?.paymentTimes.get(place.userAccountId);
    refuseUnless(!event.requiresPrepayment || hasPaid, 'The place has to be paid for first');
  }

  private ownInviteeOf(event: StoredEvent): EventUser | undefined {
    return this.calendar.inviteesOf(event).get(this.session.userId);
  }
}

/** Removes the notes for members. Only whether a match was abandoned or conceded is public. */
const publicFieldsOf = ({ notes }: StoredEvent): Partial<EventFixture> => ({
  notes: /Abandoned|Conceded/.exec(notes ?? '')?.[0] ?? '',
  notificationText: '',
});

/** Hides who is in the draft of a team. Only managers may know this before the team is confirmed. */
export const withoutDraftSelection = (place: EventUser): EventUser => ({
  ...place,
  ...(isDraftSelected(place) && { draftSelection: -1, position: isSelected(place) ? place.position : '' }),
});

/** Returns the selected team by name, and all other answers without names. */
function withAnonymousAnswers(places: EventUser[]): EventUser[] {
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
