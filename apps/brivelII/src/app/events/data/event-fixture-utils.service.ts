import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import { lightOrDark, toHexColour } from '@common/colours';
import { Environment } from '@common/environment';
import {
  calcBackgroundImage,
  calcEvContactLabels,
  calcSportCode,
  canManageEvent,
  hasEnded,
  isDraftSelected,
  isInvitedRole,
  isSelected,
  isVisibleToInvitees,
} from '@common/events';
import { dependantIdsOf, isInAddressBook, isLive, isWaiting, labelsById } from '@common/members';
import { hasMatchResult, isCricketMatch, parseCricketScore } from '@common/scores';
import { MINUTE_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, EventUsersData, EventVenue } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { BehaviorSubject, type Observable, skip } from 'rxjs';
import { calendarFilterPicker, longTermAvailability, type LongTermInputs } from '../events.screens';
import { type CalendarFilter, filterEvents, SHOW_ALL_EVENTS } from './calendar-filter';
import { EventFixtureService } from './event-fixture.service';
import { inCalendarOrder } from './event-order';
import { withTimesOnStartDay } from './event-times';
import { type InviteSummary, summariseInvited, withMemberDetails } from './invite-summary';
import * as order from './invitee-order';

/** The day that a calendar shows. The other calendars then show the same day. */
export interface CalendarPosition {
  /** The screen that has set the day. The calendar tab is "events". */
  from: string;
  timestamp: number;
  /** The id of an event that was just created, so that the calendars can scroll to it. */
  eventFixtureId?: number;
}

/** Tells the tickets of an event to load again, to go back to the choice, or to book the given product. */
export type TicketSignal = number | { home: true } | { setProduct: Product };

/** The height of a list of tickets until it has been measured. */
const DEFAULT_TICKETS_HEIGHT = 130;

/** At a social with more people than this, members who are missing in the address book aren't loaded one by one. */
const MAX_UNKNOWN_PEOPLE_LOOKUP = 250;

/** What many screens need to show events. */
@Service()
export class EventFixtureUtilsService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly scores = inject(SimpleScoreService);
  private readonly isPuppet = inject(EventPublishService).showPuppet();

  /** The teams and sections of this season. Undefined until they are loaded. */
  contactLabels?: ContactLabel[];
  /** Whether members can already be looked up. */
  addressBookReady = false;

  /** The day that the calendars show. If one of them writes another day here, the others follow. */
  readonly currentDateSubject = new BehaviorSubject<CalendarPosition | undefined>(undefined);
  readonly currentDate = this.currentDateSubject.asObservable();
  /** What all calendars hide. Undefined if they show everything. */
  readonly filterEventsSubject = new BehaviorSubject<CalendarFilter | undefined>(undefined);
  readonly filterEvents = this.filterEventsSubject.asObservable();
  private readonly ticketHeights = new Map<number, BehaviorSubject<number>>();
  private readonly ticketSignals = new Map<number, BehaviorSubject<TicketSignal>>();

  readonly calcBackgroundImage = calcBackgroundImage;
  readonly calcEvContactLabels = calcEvContactLabels;
  readonly calcSportCode = calcSportCode;
  readonly sortListData = order.sortListData;
  readonly sortListDataResponse = order.sortListDataResponse;
  readonly sortListDataPaidResponse = order.sortListDataPaidResponse;
  readonly sortSelectionManagerData = order.sortSelectionManagerData;

  constructor() {
    this.addressBook.addressBookReady.subscribe((isReady) => {
      this.addressBookReady ||= isReady;
    });
    inject(ContactLabelService).currentContactLabels.subscribe((labels) => {
      this.contactLabels = labels;
    });
    this.clubs.beforeClubChange.subscribe(() => this.filterEventsSubject.next(undefined));
  }

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** The height of an event's tickets, in pixels. */
  getTicketHeight(eventFixtureId: number): Observable<number> {
    return subjectForEvent(this.ticketHeights, eventFixtureId, DEFAULT_TICKETS_HEIGHT);
  }

  setTicketHeight(eventFixtureId: number, height: number): void {
    subjectForEvent(this.ticketHeights, eventFixtureId, DEFAULT_TICKETS_HEIGHT).next(height);
  }

  /** Emits what the event's tickets should do next. Signals from before the subscription are left out. */
  getTicketReloader(eventFixtureId: number): Observable<TicketSignal> {
    return subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).pipe(skip(1));
  }

  setTicketReload(eventFixtureId: number, signal: TicketSignal): void {
    subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).next(signal);
  }

  /**
   * Puts the times of an event on the day of its start. Unless `quietly` is set, a corrected event is marked with
   * `dateCorrected`.
   */
  fixTimes<Event extends EventFixture>(event: Event, quietly = false): Event {
    return withTimesOnStartDay(event, this.dates, { marksCorrection: !quietly });
  }

  /** Whether the event is over. Templates that call this are updated when the event ends. */
  hasEnded(event: EventFixture): boolean {
    return hasMatchResult(event) || hasEnded(event, this.dates.startOfToday(), this.dates.now());
  }

  /** The URL of an image that shows the venue on a map. */
  setUpTheMap(venue: EventVenue, small = false, club: ClubRecord | undefined = this.currentClub): string {
    const { latitude, longitude } = venue;
    const width = small ? 300 : 600;
    const height = 300;
    if (latitude && longitude) {
      const query = { pinColour: mapPinColour(club), long: longitude, lat: latitude, width, height };
      return `${Environment.webHost}/brivel/maps/map.jsp?${toQueryString(query)}`;
    }

    const address = mapAddress(venue);
    const query = {
      center: address,
      zoom: 16,
      markers: `red|${address}`,
      size: `${width}x${height}`,
      key: Environment.googleMapsApiKey,
    };
    return `${Environment.staticMaps}?${toQueryString(query)}`;
  }

  /** Lets the person choose which events the calendars hide. The choice is written to `filterEventsSubject`. */
  async filterCalendar(events: readonly EventFixture[], tap?: Event): Promise<void> {
    const teamIds = new Set(events.flatMap(({ contactLabelIds }) => contactLabelIds));
    const currentFilter = this.filterEventsSubject.value ?? SHOW_ALL_EVENTS;
    const inputs = { checked: currentFilter, teamIds };
    const newFilter = await this.modals.open(calendarFilterPicker, inputs, { ...bottomSheet, openedBy: tap });
    if (newFilter) {
      this.filterEventsSubject.next(newFilter);
    }
  }

  /** Shows a new event in the calendars. People who don't find it there would create it again. */
  showNewEvent(event: EventFixture, eventFixtureId?: number): void {
    const isHiddenByFilter = !filterEvents([event], this.filterEventsSubject.value).length;
    if (isHiddenByFilter) {
      this.filterEventsSubject.next(undefined);
    }
    this.currentDateSubject.next({ from: 'form', timestamp: event.startDate, eventFixtureId });
  }

  /** Sorts events by their time, with the newest first if `latestFirst` is set. */
  eventSort<Event extends Pick<EventFixture, 'startDate' | 'matchTime'>>(
    events: readonly Event[],
    latestFirst = false,
  ): Event[] {
    return inCalendarOrder(events, latestFirst);
  }

  /**
   * The result as a sentence, such as "We won 3 to 1". Empty before the result is known. To count wins, use
   * `outcomeOf`.
   */
  calcFixtureResult(event: EventFixture): string {
    return this.scores.describeResult(event);
  }

  /** The event with its result, as a report on the website needs it. */
  eventForWebMatchReport<Event extends EventFixture>(
    event: Event,
    sportCodeId: number,
  ): Event & { result: string } {
    const eventWithResult = { ...event, result: this.calcFixtureResult(event) };
    if (!isCricketMatch(event, sportCodeId)) return eventWithResult;
    return {
      ...eventWithResult,
      homeScore: parseCricketScore(event.homeScore) ?? event.homeScore,
      awayScore: parseCricketScore(event.awayScore) ?? event.awayScore,
    };
  }

  /** The invited people of an event with their member records and roles, grouped by their answers. */
  checkInviteData(
    event: EventFixture,
    { data: invited }: Pick<EventUsersData, 'data'>,
    addressBookId: number,
    {
      showGuardians = false,
      members,
      withAges = false,
    }: {
      showGuardians?: boolean;
      /** The members to search in place of the address book. */
      members?: Contact[];
      withAges?: boolean;
    } = {},
  ): InviteSummary {
    const membersById = members && new Map(members.map((member) => [member.userAccountId, member]));
    const isLargeSocial = event.eventType === 'Social' && invited.length > MAX_UNKNOWN_PEOPLE_LOOKUP;
    const findMember = (id: number) =>
      membersById ? membersById.get(id) : this.addressBook.getContactSync(id, isLargeSocial);
    const currentLabels = this.contactLabels?.filter(isLive);
    const annotated = withMemberDetails(event, invited, {
      findMember,
      labels: currentLabels && labelsById(currentLabels),
      eventRoleName: (userType) => this.eventRoleName(userType),
      addressBookId,
      withAges,
      cutOffDate: this.currentClub.registrationSettings?.juniorCutOffDate,
    });
    return summariseInvited(annotated, showGuardians);
  }

  /** The translated name of a role in an event, such as "captain". */
  eventRoleName(userType: string): string {
    // Only a single word can be the key of a translation.
    const isSingleWord = /^\w+$/.test(userType);
    if (!isSingleWord) return userType;

    const key = `events.detail.eventRole.${userType}`;
    const translation = this.language.text(key);
    const isMissing = translation === key;
    return isMissing ? userType : translation;
  }

  /** The people for whom a member answers an invitation: themselves, if they are invited, and their children. */
  buildAvailabilityViews(
    event: EventFixture,
    member: Contact | CurrentUser,
    club: ClubRecord,
    labels: readonly ContactLabel[] | undefined,
  ): (Contact | CurrentUser)[] {
    if (this.isPuppet) return [];

    const isInvited = isInvitedThemselves(event, member) || isInvitedAsGuest(event, member);
    const children = this.childrenInClub(member, club);
    const invitedChildren = hasExistingTeam(event, labels)
      ? children.filter((child) => isChildInvited(event, child))
      : [];
    return isInvited ? [member, ...invitedChildren] : invitedChildren;
  }

  /** The member's children in this club, without those whom the club has yet to accept. */
  private childrenInClub(member: Contact | CurrentUser, club: ClubRecord): Contact[] {
    const hasWaitingRoom = !!club.registrationSettings?.waitingRoom;
    const isAccepted = (child: Contact) => !hasWaitingRoom || !isWaiting(child);
    return dependantIdsOf(member, club.addressBookId)
      .sort((a, b) => a - b)
      .flatMap((id) => this.addressBook.getContactSync(id) ?? [])
      .filter((child) => isInAddressBook(child) && isAccepted(child));
  }

  /** The members of a family who take part in the club: the children, and the person themselves if they play. */
  activeFamilyMembers(user: CurrentUser, club: ClubRecord): (Contact | CurrentUser)[] {
    const children = this.childrenInClub(user, club);
    const isPlayer = user.addressLabels?.some((place) => isLive(place) && place.clubRole.isPlayer);
    return isPlayer ? [user, ...children] : children;
  }

  /**
   * Leaves out drafts that the member may not see yet. With `isMarked`, the events already say whether the member manages
   * them.
   */
  filterDraftEvents<Event extends EventFixture & { canManageEvent?: boolean }>(
    events: readonly Event[],
    member: Contact | CurrentUser | undefined,
    isMarked = false,
  ): Event[] {
    const labels = labelsById(this.contactLabels ?? []);
    const canManage = (event: Event) =>
      isMarked ? event.canManageEvent : canManageEvent(event, member, labels);
    return events.filter((event) => {
      const invited = event.eventUsersData?.data;
      if (isVisibleToInvitees(event, invited ?? []) || canManage(event)) return true;

      // Selected members see a draft. Whether this member is selected isn't known until the invited people are loaded.
      const isVisibleIfSelected = !invited && isVisibleToInvitees(event, [{ selected: 1 }]);
      if (isVisibleIfSelected) {
        this.events.getEventUserStats(event.eventFixtureId);
      }
      return false;
    });
  }

  /** Deletes the answers to an event, after asking which. Returns false if the person cancels or is offline. */
  async clearAvailability(event: EventFixture): Promise<boolean> {
    const invited = event.eventUsersData?.data ?? [];
    const marksToClear = await this.askWhichMarksToClear(event, invited);
    if (!marksToClear) return false;
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    // Each answer needs a request, so a long list takes longer.
    const timeLimit = MINUTE_MS + invited.length * 5000;
    await this.loader.withLoader(() => this.clearAnswers(invited, marksToClear), timeLimit);
    return true;
  }

  /** Shows the answers and selections of the teams' members on many days. */
  async longTermAvailability(inputs: LongTermInputs): Promise<void> {
    await this.modals.open(longTermAvailability, inputs, sidePanel);
  }

  /** Asks whether to clear selections and the draft team as well as the answers. */
  private askWhichMarksToClear(event: EventFixture, invited: EventUser[]): Promise<string[] | undefined> {
    const isMatch = event.eventType === 'Fixture';
    const teamName = isMatch ? calcEvContactLabels(event, this.contactLabels ?? [])[0]?.name : undefined;
    const title = teamName ? `${teamName} ${event.title}` : event.title;
    const date = this.dates.toFormat(event.startDate, 'dd LLL');
    const choices: { label: string; value: string }[] = [];
    if (invited.some(isSelected)) {
      const label = isMatch ? 'event.clear.selection' : 'event.clear.attendance';
      choices.push({ label, value: 'selection' });
    }
    if (invited.some(isDraftSelected)) {
      choices.push({ label: 'event.clear.draft', value: 'draft' });
    }
    return this.alerts.chooseSeveral(
      `${title}, ${this.language.text('event.clear.on', { date })}`,
      'event.clear.question',
      choices,
      'event.clear.now',
    );
  }

  private async clearAnswers(invited: EventUser[], marksToClear: string[]): Promise<void> {
    for (const user of invited) {
      const { eventFixtureId, userAccountId } = user;
      if (user.responseType) {
        await this.events.saveResponseToEvent({ ...user, responseType: null, responseMessage: '' });
      }
      if (marksToClear.includes('selection') && isSelected(user)) {
        await this.events.dropFromEvent(eventFixtureId, userAccountId, false);
      }
      if (marksToClear.includes('draft') && isDraftSelected(user)) {
        await this.events.removeFromDraft(eventFixtureId, userAccountId);
      }
    }
  }
}

/** Whether the member is invited themselves, and not only a child of theirs. */
function isInvitedThemselves(event: EventFixture, member: Contact | CurrentUser): boolean {
  if (event.eventType === 'Social') return true;

  const roleInEvent = event.eventUserStatus?.userType;
  return roleInEvent ? isInvitedRole(roleInEvent) : isOnTeam(member, event);
}

/** Until the invited people are loaded, assume that all children on the event's teams are invited. */
function isChildInvited(event: EventFixture, child: Contact): boolean {
  const invited = event.eventUsersData?.data;
  if (!invited) return isOnTeam(child, event);
  return invited.some(({ userAccountId }) => userAccountId === child.userAccountId);
}

/** The event's subject in the map. If there is none yet, it is created with the initial value. */
function subjectForEvent<Value>(
  subjects: Map<number, BehaviorSubject<Value>>,
  eventFixtureId: number,
  initialValue: Value,
): BehaviorSubject<Value> {
  const subject = subjects.get(eventFixtureId) ?? new BehaviorSubject(initialValue);
  subjects.set(eventFixtureId, subject);
  return subject;
}

/** Whether any team of the event still exists. Until the teams are loaded, assume that they do. */
function hasExistingTeam(
  { contactLabelIds }: EventFixture,
  labels: readonly ContactLabel[] | undefined,
): boolean {
  if (!labels) return true;
  return labels.some((label) => isLive(label) && contactLabelIds.includes(label.contactLabelId));
}

function isOnTeam(
  { addressLabels }: Pick<CurrentUser, 'addressLabels'>,
  { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
): boolean {
  return !!addressLabels?.some(
    (place) =>
      isLive(place) &&
      contactLabelIds.includes(place.contactLabelId) &&
      (place.clubRole.isManager || place.clubRole.isPlayer),
  );
}

/** Whether the member plays in this event without being on its team. */
function isInvitedAsGuest({ eventUserStatus }: EventFixture, member: Contact | CurrentUser): boolean {
  const isOwnStatus = eventUserStatus?.userAccountId === member.userAccountId;
  if (!eventUserStatus || !isOwnStatus || eventUserStatus.userType) return false;

  const { roleInTeam, player } = eventUserStatus;
  return roleInTeam ? roleInTeam.includes('Guest') : !!player;
}

/** The colour of the pin on a map, as six hexadecimal digits. */
function mapPinColour(club: ClubRecord | undefined): string {
  const { bgColor = '', highlight } = club?.branding ?? {};
  const isLightBackground = lightOrDark(bgColor) === 'light';
  const visibleColour = isLightBackground && highlight ? highlight : bgColor;
  const hexColour = toHexColour(visibleColour);
  const isValid = /^#[\da-f]{6}$/i.test(hexColour);
  return isValid ? hexColour.slice(1) : DEFAULT_PIN_COLOUR;
}

const DEFAULT_PIN_COLOUR = 'ff0000';

/** The venue's address for a search on the map. In England, the post code is enough. */
function mapAddress(venue: EventVenue): string {
  const { venueName, address1, address2, city, state, postCode, country } = venue;
  const parts =
    country === 'England'
      ? [postCode, country]
      : [venueName, address1, address2, city, state, postCode, country];
  return parts
    .map((part) => part?.trim())
    .filter(Boolean)
    .join(',');
}

const toQueryString = (fields: Record<string, string | number>) =>
  Object.entries(fields)
    .map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    .join('&');
