import { computed, inject, Injectable, signal, untracked } from '@angular/core';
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
import { isDeletedMember, isInCurrentSeason, isLive, isWaiting } from '@common/members';
import type { Contact, ContactLabel, MembershipCheck } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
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
const listOrderByStatus = { selected: 0, squad: 0, available: 1, unknown: 4, zAvailable: 5 } as Record<
  string,
  number
>;
const eventTypeOrder = { Fixture: 0, Training: 1, Social: 2 };

/**
 * The selection of all teams in some sections, day by day, with the changes that have yet to be saved. Each page
 * provides its own instance.
 */
@Injectable()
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
    const days = new Map<number, EventFixture[]>();
    for (const event of events) {
      const start = this.dates.fromMillis(event.startDate).startOf('day').toMillis();
      days.set(start, [...(days.get(start) ?? []), event]);
    }
    return [...days]
      .sort(([a], [b]) => a - b)
      .map(([theDayTimeStamp, daysEvents]) => ({
        theDayTimeStamp,
        startMonth: this.dates.fromMillis(theDayTimeStamp).month,
        daysEvents: this.columnsOfDay(daysEvents),
      }));
  });
  /** The index of the chosen day, or -1 if there are no days. */
  readonly currentIndex = computed(() => {
    const days = this.viewClubEventDayBuckets() ?? [];
    const index = days.findIndex(({ theDayTimeStamp }) => theDayTimeStamp === this.chosenDayStart());
    return index < 0 && days.length ? 0 : index;
  });
  readonly currentDay = computed(() => this.viewClubEventDayBuckets()?.[this.currentIndex()]);
  readonly shownColumns = computed(
    () => this.currentDay()?.daysEvents.filter((one) => this.isVisible(one)) ?? [],
  );
  readonly matches = computed<MatchFilterEntry[]>(
    () =>
      this.currentDay()?.daysEvents.map((column) => ({
        customEventFixtureId: column.id,
        contactLabel: column.contactLabel,
        fakeFixture: column.fakeFixture,
        visible: this.isVisible(column),
        title: column.title,
      })) ?? [],
  );

  private readonly allLabels = computed(() => this.eventRights.allLabels() ?? []);
  /** The teams in the chosen sections, or all teams of the club. */
  private readonly sectionTeams = computed(() => {
    const found = new Set(this.currentSections().map(({ contactLabelId }) => contactLabelId));
    const live = this.allLabels().filter((label) => isLive(label) && isInCurrentSeason(label));
    for (let before = 0; before < found.size;) {
      before = found.size;
      for (const label of live) {
        if (found.has(label.parentContactLabelId)) {
          found.add(label.contactLabelId);
        }
      }
    }
    return live.filter((label) => label.displayTeam && (!found.size || found.has(label.contactLabelId)));
  });

  constructor() {
    reloadInvitedWhenMembersJoin(
      () => this.currentDay()?.daysEvents.flatMap(({ event }) => event ?? []) ?? [],
    );
  }

  /** Shows the next weeks of these sections, or of the whole club if there are none. */
  async showSections(sections: ContactLabel[]): Promise<void> {
    this.currentSections.set(sections);
    this.section.usesFilter.set(false);
    this.section.contactLabelIds.set(sections.map(({ contactLabelId }) => contactLabelId));
    this.section.loadedRange.set(undefined);
    const today = this.dates.fromMillis(Date.now()).startOf('day');
    await this.section.loadRange({
      from: today.toMillis(),
      to: today.plus({ weeks: LOADED_WEEKS }).toMillis(),
    });
    // Other sections were chosen in the meantime.
    if (sections !== this.currentSections()) return;

    const days = this.viewClubEventDayBuckets() ?? [];
    const isMatchDay = ({ daysEvents }: DayBucket) =>
      daysEvents.some(({ event }) => event?.eventType === 'Fixture');
    this.selectDay((days.find(isMatchDay) ?? days[0])?.theDayTimeStamp ?? 0);
  }

  /** Loads four more weeks. Returns their end and the number of new events, or false if that fails. */
  async loadMoreWeeks(direction: 1 | -1): Promise<{ end: number; found: number } | false> {
    const window = this.loadedRange();
    if (!window) return false;

    // Keep the day that the person is viewing.
    this.chosenDayStart.set(this.currentDay()?.theDayTimeStamp ?? 0);
    const end = this.dates
      .fromMillis(direction > 0 ? window.to : window.from)
      .plus({ weeks: direction * LOADED_WEEKS })
      .toMillis();
    const found = await this.section.loadRange(
      direction > 0 ? { from: window.from, to: end } : { from: end, to: window.to },
    );
    return found !== false && { end, found };
  }

  selectDay(theDayTimeStamp: number): void {
    this.chosenDayStart.set(theDayTimeStamp);
    this.selectedInviteUsers.set([]);
    void this.loadInvited();
  }

  /** Loads the invited people of the chosen day, with their answers. */
  async loadInvited(): Promise<void> {
    const day = this.chosenDayStart();
    const events =
      untracked(this.currentDay)?.daysEvents.flatMap(({ event }) => event?.eventFixtureId ?? []) ?? [];
    this.hasInvitedError.set(false);
    if (!events.length) return;
    try {
      await this.events.getEventFixturesUsers(events);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (day === this.chosenDayStart()) {
        this.hasInvitedError.set(true);
      }
    }
  }

  /**
   * Shows or hides columns. If a team's match is hidden on one day, its matches on all other days are hidden, too. The
   * same goes for the squads on days without a match.
   */
  applyFilter(entries: readonly MatchFilterEntry[]): void {
    const filter = new Map(this.columnVisibility());
    for (const { customEventFixtureId, contactLabel, fakeFixture, visible } of entries) {
      filter.set(customEventFixtureId, visible);
      for (const day of this.viewClubEventDayBuckets() ?? []) {
        if (day === this.currentDay() || !contactLabel) continue;
        const same = day.daysEvents.find(
          (column) =>
            column.contactLabel?.contactLabelId === contactLabel.contactLabelId &&
            column.fakeFixture === fakeFixture,
        );
        if (same) {
          filter.set(same.id, visible);
        }
      }
    }
    this.columnVisibility.set(filter);
  }

  /** The people in a column. Undefined while they are loading. */
  rowsOf(column: SelectionColumn): SelectionRow[] | undefined {
    this.eventRights.members();
    if (!this.isAddressBookReady()) return undefined;

    const rows = column.event ? this.inviteeRows(column.event) : this.squadRows(column);
    if (!rows) return undefined;

    const checked = this.checkedMemberships();
    return sortSelectionManagerData(
      rows.map((row) => {
        const { contact } = row.eventUser;
        const checkedMembership = contact && checked.get(contact.userAccountId);
        return checkedMembership
          ? { ...row, eventUser: { ...row.eventUser, contact: { ...contact, checkedMembership } } }
          : row;
      }),
    );
  }

  /** The events of the chosen day for which a member is selected, and those to which they are only invited. */
  selectionsOf({ userAccountId }: Pick<Contact, 'userAccountId'>): MemberSelections {
    const entries = (this.currentDay()?.daysEvents ?? []).flatMap(({ event }) => {
      const eventUser = event?.eventUsersData?.data.find((user) => user.userAccountId === userAccountId);
      return event && eventUser ? [{ event, eventUser }] : [];
    });
    const isPicked = ({ eventUser }: (typeof entries)[0]) =>
      isSelected(eventUser) || isDraftSelected(eventUser);
    return { selections: entries.filter(isPicked), invited: entries.filter((entry) => !isPicked(entry)) };
  }

  /** Marks a person in all columns, or removes the mark. */
  toggleMark(marked: MarkedPerson): void {
    const id = marked.row.eventUser.userAccountId;
    const others = this.selectedInviteUsers().filter(({ row }) => row.eventUser.userAccountId !== id);
    const isMarked = others.length < this.selectedInviteUsers().length;
    this.selectedInviteUsers.set(isMarked ? others : [...others, marked]);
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
    const updates = this.pendingUpdates().flatMap((one) => one.updates);
    return new Set(
      updates.flatMap((one) => (one.eventFixtureId === eventFixtureId ? one.userAccountId : [])),
    );
  }

  /** Finds out who has paid for a membership. Returns true once that is known. */
  async checkMemberships(): Promise<boolean> {
    const columns = (this.viewClubEventDayBuckets() ?? []).flatMap(({ daysEvents }) => daysEvents);
    const contacts = new Map<number, Contact>();
    for (const column of columns) {
      for (const { eventUser } of this.rowsOf(column) ?? []) {
        if (eventUser.contact) {
          contacts.set(eventUser.userAccountId, eventUser.contact);
        }
      }
    }
    if (!contacts.size) return false;

    const [first] = this.currentSections();
    const filter = first && { contactLabelIds: [first.contactLabelId] };
    const checked = await this.memberships.checkTeamListMemberships([...contacts.values()], filter);
    if (!checked[0]?.checkedMembership) return false;

    this.checkedMemberships.set(new Map(checked.map((one) => [one.userAccountId, one.checkedMembership])));
    return true;
  }

  private isVisible({ id, fakeFixture }: SelectionColumn): boolean {
    // If there is only one column, nobody has to choose it.
    const isOnly = this.currentDay()?.daysEvents.length === 1;
    return this.columnVisibility().get(id) ?? (isOnly || (!fakeFixture && !this.hidesAll()));
  }

  private columnsOfDay(events: readonly EventFixture[]): SelectionColumn[] {
    const pending = this.pendingUpdates();
    const playing = new Set(events.flatMap(({ contactLabelIds }) => contactLabelIds));
    const columns = [...events]
      .sort(
        (a, b) => eventTypeOrder[a.eventType] - eventTypeOrder[b.eventType] || eventStart(a) - eventStart(b),
      )
      .map((event): SelectionColumn => {
        const data = event.eventUsersData;
        const [contactLabel] = calcEvContactLabels(event, this.allLabels());
        return {
          id: event.eventFixtureId,
          event: data
            ? {
                ...event,
                eventUsersData: {
                  ...data,
                  data: withPendingChanges(data.data, pending, event.eventFixtureId),
                },
              }
            : event,
          contactLabel,
          title: event.title,
          fakeFixture: false,
          readOnly: isCancelled(event) || !this.eventRights.canManage(event),
        };
      });
    const squads = this.sectionTeams()
      .filter(({ contactLabelId }) => !playing.has(contactLabelId))
      .map((contactLabel) => ({
        id: `squad ${contactLabel.contactLabelId}`,
        contactLabel,
        title: contactLabel.name,
        fakeFixture: true,
        readOnly: false,
      }));
    return [...columns, ...squads];
  }

  private inviteeRows(event: EventFixture): SelectionRow[] | undefined {
    if (!event.eventUsersData) return undefined;
    const summary = this.eventUtils.checkInviteData(event, event.eventUsersData, event.addressBookId, {
      showGuardians: this.showGuardians(),
      withAges: true,
    });
    const { selectedTeam, viewListData } = inviteeLists(summary);
    return [...selectedTeam, ...viewListData].map((row) => ({
      ...row,
      listOrder: listOrderByStatus[row.eventStatus] ?? 4,
    }));
  }

  private squadRows({ contactLabel }: SelectionColumn): SelectionRow[] {
    const members = (this.eventRights.members() ?? []).filter(
      (member) =>
        !isDeletedMember(member) &&
        !isWaiting(member) &&
        member.addressLabels.some(
          (place) =>
            isLive(place) &&
            place.contactLabelId === contactLabel?.contactLabelId &&
            (this.showGuardians() || place.clubRole.name !== 'Guardian'),
        ),
    );
    return members.map((contact) => ({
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
    }));
  }
}
