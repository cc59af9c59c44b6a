import { computed, inject, Service, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { RequestError } from '@app/session/data/websocket.service';
import type {
  MatchFilterEntry,
  MemberSelections,
  SelectedInvitee,
  SelectionChangeSet,
} from '@app/shared/data/selection-changes';
import { calcEvContactLabels, eventStart, isCancelled, isDraftSelected, isSelected } from '@common/events';
import {
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  isWaiting,
  labelsById,
  withDescendantLabels,
} from '@common/members';
import type { AddressLabel, Contact, ContactLabel, MembershipCheck } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';
import { inviteeLists } from './invitee-lists';
import { type SelectionRow, sortSelectionManagerData } from './invitee-order';
import { reloadInvitedWhenMembersJoin } from './newcomers';
import { SectionEventsService } from './section-events.service';
import { addPendingChanges, type PendingContactUpdates, withPendingChanges } from './selection-changes';

/** An event of the day with its invited people, or the squad of a team that has no event that day. */
export interface SelectionColumn {
  /** The event's id, or a text such as "squad 12". */
  id: number | string;
  /** The event with all changes that have yet to be saved. */
  event?: EventFixture;
  contactLabel?: ContactLabel;
  title: string;
  fakeFixture: boolean;
  /** Whether the event can't be changed, because others manage it or it doesn't take place. */
  readOnly: boolean;
}

export interface DayBucket {
  /** The start of the day in the club's time zone. */
  theDayTimeStamp: number;
  startMonth: number;
  daysEvents: SelectionColumn[];
}

/** A marked person, with the column in which they were tapped. */
export interface MarkedPerson {
  column: SelectionColumn;
  row: SelectionRow;
}

const LOADED_WEEKS = 4;
const UNKNOWN_ANSWER_ORDER = 4;
const listOrderByStatus: Partial<Record<string, number>> = {
  selected: 0,
  squad: 0,
  available: 1,
  unknown: UNKNOWN_ANSWER_ORDER,
  zAvailable: 5,
};
const eventTypeOrder = { Fixture: 0, Training: 1, Social: 2 };

const squadColumn = (team: ContactLabel): SelectionColumn => ({
  id: `squad ${team.contactLabelId}`,
  contactLabel: team,
  title: team.name,
  fakeFixture: true,
  readOnly: false,
});

const squadRow = (contact: Contact): SelectionRow => ({
  eventStatus: 'squad',
  listOrder: 0,
  eventUser: {
    eventUserId: 0,
    eventFixtureId: -1,
    userAccountId: contact.userAccountId,
    responseType: null,
    selected: -1,
    player: true,
    contact,
  },
});

/**
 * The selection of all teams in some sections, day by day, with the changes that have yet to be saved. Each page
 * provides its own instance.
 */
@Service({ autoProvided: false })
export class SelectionBoardService {
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly eventRights = inject(EventRightsService);
  private readonly section = inject(SectionEventsService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly isAddressBookReady = toSignal(this.addressBook.addressBookReady);

  readonly currentSections = signal<ContactLabel[]>([]);
  readonly loadedRange = this.section.loadedRange;
  readonly pendingUpdates = signal<readonly PendingContactUpdates[]>([]);
  readonly selectedInviteUsers = signal<readonly MarkedPerson[]>([]);
  /** Whether to list parents who are on a team only because of their child. */
  readonly showGuardians = signal(false);
  /** Whether columns are hidden until the person chooses them, as on a phone. */
  readonly hidesAll = signal(false);
  /** Whether the invited people of the chosen day couldn't be loaded. */
  readonly hasInvitedError = signal(false);
  private readonly chosenDayStart = signal(0);
  private readonly columnVisibility = signal<ReadonlyMap<number | string, boolean>>(new Map());
  private readonly checkedMemberships = signal<ReadonlyMap<number, MembershipCheck | undefined>>(new Map());

  /** The days with their events. Undefined until the events are loaded. */
  readonly viewClubEventDayBuckets = computed<DayBucket[] | undefined>(() => {
    const events = this.section.viewEvents();
    if (!events) return undefined;

    const eventsByDay = new Map<number, EventFixture[]>();
    for (const event of events) {
      const startOfDay = this.dates.fromMillis(event.startDate).startOf('day').toMillis();
      eventsByDay.set(startOfDay, [...(eventsByDay.get(startOfDay) ?? []), event]);
    }
    const sortedDays = [...eventsByDay].sort(([day], [otherDay]) => day - otherDay);
    return sortedDays.map(([theDayTimeStamp, eventsOfDay]) => ({
      theDayTimeStamp,
      startMonth: this.dates.fromMillis(theDayTimeStamp).month,
      daysEvents: this.columnsOfDay(eventsOfDay),
    }));
  });
  /** The index of the chosen day, or -1 if there are no days. */
  readonly currentIndex = computed(() => {
    const days = this.viewClubEventDayBuckets() ?? [];
    const chosenIndex = days.findIndex(({ theDayTimeStamp }) => theDayTimeStamp === this.chosenDayStart());
    const isChosenDayMissing = chosenIndex === -1;
    return isChosenDayMissing && days.length ? 0 : chosenIndex;
  });
  readonly currentDay = computed(() => this.viewClubEventDayBuckets()?.[this.currentIndex()]);
  readonly shownColumns = computed(() => {
    const columns = this.currentDay()?.daysEvents ?? [];
    return columns.filter((column) => this.isVisible(column));
  });
  readonly matches = computed<MatchFilterEntry[]>(() => {
    const columns = this.currentDay()?.daysEvents ?? [];
    return columns.map((column) => ({
      customEventFixtureId: column.id,
      contactLabel: column.contactLabel,
      fakeFixture: column.fakeFixture,
      visible: this.isVisible(column),
      title: column.title,
    }));
  });

  private readonly allLabels = computed(() => this.eventRights.allLabels() ?? []);
  /** The teams in the chosen sections, or all teams of the club. */
  private readonly sectionTeams = computed(() => {
    const currentLabels = this.allLabels().filter((label) => isLive(label) && isInCurrentSeason(label));
    const sectionIds = this.currentSections().map(({ contactLabelId }) => contactLabelId);
    const includedIds = withDescendantLabels(sectionIds, labelsById(currentLabels));
    return currentLabels.filter(({ displayTeam, contactLabelId }) => {
      const isIncluded = !sectionIds.length || includedIds.has(contactLabelId);
      return displayTeam && isIncluded;
    });
  });

  constructor() {
    reloadInvitedWhenMembersJoin(() => {
      const columns = this.currentDay()?.daysEvents ?? [];
      return columns.flatMap(({ event }) => event ?? []);
    });
  }

  /** Shows the next weeks of these sections, or of the whole club if there are none. */
  async showSections(sections: ContactLabel[]): Promise<void> {
    this.currentSections.set(sections);
    this.section.usesFilter.set(false);
    this.section.contactLabelIds.set(sections.map(({ contactLabelId }) => contactLabelId));
    this.section.loadedRange.set(undefined);
    const today = this.dates.fromMillis(Date.now()).startOf('day');
    const end = today.plus({ weeks: LOADED_WEEKS });
    await this.section.loadRange({ from: today.toMillis(), to: end.toMillis() });
    const wereOthersChosen = sections !== this.currentSections();
    if (wereOthersChosen) return;

    const days = this.viewClubEventDayBuckets() ?? [];
    const hasMatch = ({ daysEvents }: DayBucket) =>
      daysEvents.some(({ event }) => event?.eventType === 'Fixture');
    const firstDay = days.find(hasMatch) ?? days[0];
    this.selectDay(firstDay?.theDayTimeStamp ?? 0);
  }

  /** Loads four more weeks. Returns their end and the number of new events, or false if that fails. */
  async loadMoreWeeks(direction: 1 | -1): Promise<{ end: number; found: number } | false> {
    const loadedRange = this.loadedRange();
    if (!loadedRange) return false;

    // Keep the day that the person is viewing.
    this.chosenDayStart.set(this.currentDay()?.theDayTimeStamp ?? 0);
    const isForward = direction > 0;
    const end = this.dates
      .fromMillis(isForward ? loadedRange.to : loadedRange.from)
      .plus({ weeks: direction * LOADED_WEEKS })
      .toMillis();
    const newEventCount = await this.section.loadRange(
      isForward ? { from: loadedRange.from, to: end } : { from: end, to: loadedRange.to },
    );
    if (newEventCount === false) return false;
    return { end, found: newEventCount };
  }

  selectDay(theDayTimeStamp: number): void {
    this.chosenDayStart.set(theDayTimeStamp);
    this.selectedInviteUsers.set([]);
    void this.loadInvited();
  }

  /** Loads the invited people of the chosen day, with their answers. */
  async loadInvited(): Promise<void> {
    const dayToLoad = this.chosenDayStart();
    const columns = untracked(this.currentDay)?.daysEvents ?? [];
    const eventFixtureIds = columns.flatMap(({ event }) => event?.eventFixtureId ?? []);
    this.hasInvitedError.set(false);
    if (!eventFixtureIds.length) return;

    try {
      await this.events.getEventFixturesUsers(eventFixtureIds);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      const isStillChosen = dayToLoad === this.chosenDayStart();
      if (isStillChosen) {
        this.hasInvitedError.set(true);
      }
    }
  }

  /**
   * Shows or hides columns. If a team's match is hidden on one day, its matches on all other days are hidden, too. The
   * same goes for the squads on days without a match.
   */
  applyFilter(entries: readonly MatchFilterEntry[]): void {
    const columnVisibility = new Map(this.columnVisibility());
    for (const entry of entries) {
      columnVisibility.set(entry.customEventFixtureId, entry.visible);
      for (const id of this.columnsOnOtherDays(entry)) {
        columnVisibility.set(id, entry.visible);
      }
    }
    this.columnVisibility.set(columnVisibility);
  }

  /** The ids of the same team's matches on other days, or of its squads on days without a match. */
  private columnsOnOtherDays({ contactLabel, fakeFixture }: MatchFilterEntry): (number | string)[] {
    if (!contactLabel) return [];

    const days = this.viewClubEventDayBuckets() ?? [];
    const otherDays = days.filter((day) => day !== this.currentDay());
    const isOfSameTeam = (column: SelectionColumn) =>
      column.contactLabel?.contactLabelId === contactLabel.contactLabelId &&
      column.fakeFixture === fakeFixture;
    return otherDays.flatMap(({ daysEvents }) => daysEvents.find(isOfSameTeam)?.id ?? []);
  }

  /** The people in a column. Undefined while they are loading. */
  rowsOf(column: SelectionColumn): SelectionRow[] | undefined {
    // The rows contain member records, so read this signal to update them.
    this.eventRights.members();
    if (!this.isAddressBookReady()) return undefined;

    const rows = column.event ? this.inviteeRows(column.event) : this.squadRows(column);
    if (!rows) return undefined;
    return sortSelectionManagerData(rows.map((row) => this.withCheckedMembership(row)));
  }

  private inviteeRows(event: EventFixture): SelectionRow[] | undefined {
    if (!event.eventUsersData) return undefined;

    const summary = this.eventUtils.checkInviteData(event, event.eventUsersData, event.addressBookId, {
      showGuardians: this.showGuardians(),
      withAges: true,
    });
    const { selectedTeam, viewListData } = inviteeLists(event, summary);
    return [...selectedTeam, ...viewListData].map((row) => ({
      ...row,
      listOrder: listOrderByStatus[row.eventStatus] ?? UNKNOWN_ANSWER_ORDER,
    }));
  }

  private squadRows({ contactLabel }: SelectionColumn): SelectionRow[] {
    const isInSquad = (teamRole: AddressLabel) => {
      const isInTeam = isLive(teamRole) && teamRole.contactLabelId === contactLabel?.contactLabelId;
      return isInTeam && (this.showGuardians() || teamRole.clubRole.name !== 'Guardian');
    };
    const members = this.eventRights.members() ?? [];
    return members
      .filter(
        (member) => !isDeletedMember(member) && !isWaiting(member) && member.addressLabels.some(isInSquad),
      )
      .map(squadRow);
  }

  private withCheckedMembership(row: SelectionRow): SelectionRow {
    const { eventUser } = row;
    const { contact } = eventUser;
    if (!contact) return row;

    const checkedMembership = this.checkedMemberships().get(contact.userAccountId);
    if (!checkedMembership) return row;
    return { ...row, eventUser: { ...eventUser, contact: { ...contact, checkedMembership } } };
  }

  /** The events of the chosen day for which a member is selected, and those to which they are only invited. */
  selectionsOf({ userAccountId }: Pick<Contact, 'userAccountId'>): MemberSelections {
    const columns = this.currentDay()?.daysEvents ?? [];
    const entries = columns.flatMap(({ event }) => {
      const eventUser = event?.eventUsersData?.data.find((user) => user.userAccountId === userAccountId);
      return event && eventUser ? [{ event, eventUser }] : [];
    });
    const isInTeam = ({ eventUser }: { eventUser: EventUser }) =>
      isSelected(eventUser) || isDraftSelected(eventUser);
    return { selections: entries.filter(isInTeam), invited: entries.filter((entry) => !isInTeam(entry)) };
  }

  /** Marks a person in all columns, or removes the mark. */
  toggleMark(person: MarkedPerson): void {
    const { userAccountId } = person.row.eventUser;
    const markedPeople = this.selectedInviteUsers();
    const otherPeople = markedPeople.filter(({ row }) => row.eventUser.userAccountId !== userAccountId);
    const isMarked = otherPeople.length < markedPeople.length;
    this.selectedInviteUsers.set(isMarked ? otherPeople : [...otherPeople, person]);
  }

  /** The marked people, as the side pane shows them. */
  readonly markedInvitees = computed<SelectedInvitee[]>(() =>
    this.selectedInviteUsers().flatMap(({ row: { eventUser } }) => {
      const { contact } = eventUser;
      return contact ? [{ contact, eventUser, ...this.selectionsOf(contact) }] : [];
    }),
  );

  processIndividualChanges(contact: Contact, set: SelectionChangeSet): void {
    this.pendingUpdates.update((pending) => addPendingChanges(pending, contact, set));
  }

  /** The people whose changes in this event have yet to be saved. */
  memberIdsWithPendingChanges(eventFixtureId: number | string): ReadonlySet<number> {
    const updates = this.pendingUpdates().flatMap((person) => person.updates);
    const updatesOfEvent = updates.filter((update) => update.eventFixtureId === eventFixtureId);
    return new Set(updatesOfEvent.map(({ userAccountId }) => userAccountId));
  }

  /** Finds out who has paid for a membership. Returns true once that is known. */
  async checkMemberships(): Promise<boolean> {
    const contacts = this.contactsInAllColumns();
    if (!contacts.length) return false;

    const [firstSection] = this.currentSections();
    const filter = firstSection && { contactLabelIds: [firstSection.contactLabelId] };
    const checkedContacts = await this.memberships.checkTeamListMemberships(contacts, filter);
    const areMembershipsKnown = !!checkedContacts[0]?.checkedMembership;
    if (!areMembershipsKnown) return false;

    const memberships = checkedContacts.map(
      ({ userAccountId, checkedMembership }) => [userAccountId, checkedMembership] as const,
    );
    this.checkedMemberships.set(new Map(memberships));
    return true;
  }

  private contactsInAllColumns(): Contact[] {
    const columns = (this.viewClubEventDayBuckets() ?? []).flatMap(({ daysEvents }) => daysEvents);
    const contacts = new Map<number, Contact>();
    for (const column of columns) {
      for (const { eventUser } of this.rowsOf(column) ?? []) {
        if (eventUser.contact) {
          contacts.set(eventUser.userAccountId, eventUser.contact);
        }
      }
    }
    return [...contacts.values()];
  }

  private isVisible({ id, fakeFixture }: SelectionColumn): boolean {
    // A single column is always visible, so that nobody has to choose it.
    const isOnlyColumn = this.currentDay()?.daysEvents.length === 1;
    const isVisibleByDefault = isOnlyColumn || (!fakeFixture && !this.hidesAll());
    return this.columnVisibility().get(id) ?? isVisibleByDefault;
  }

  private columnsOfDay(events: readonly EventFixture[]): SelectionColumn[] {
    const sortedEvents = [...events].sort(
      (a, b) => eventTypeOrder[a.eventType] - eventTypeOrder[b.eventType] || eventStart(a) - eventStart(b),
    );
    const teamIdsWithEvent = new Set(events.flatMap(({ contactLabelIds }) => contactLabelIds));
    const teamsWithoutEvent = this.sectionTeams().filter(
      ({ contactLabelId }) => !teamIdsWithEvent.has(contactLabelId),
    );
    return [...sortedEvents.map((event) => this.eventColumn(event)), ...teamsWithoutEvent.map(squadColumn)];
  }

  private eventColumn(event: EventFixture): SelectionColumn {
    const [contactLabel] = calcEvContactLabels(event, this.allLabels());
    return {
      id: event.eventFixtureId,
      event: this.withUnsavedChanges(event),
      contactLabel,
      title: event.title,
      fakeFixture: false,
      readOnly: isCancelled(event) || !this.eventRights.canManage(event),
    };
  }

  private withUnsavedChanges(event: EventFixture): EventFixture {
    const { eventFixtureId, eventUsersData } = event;
    if (!eventUsersData) return event;

    const data = withPendingChanges(eventUsersData.data, this.pendingUpdates(), eventFixtureId);
    return { ...event, eventUsersData: { ...eventUsersData, data } };
  }
}
