/*
 * Builds a grid of members by events around one event and lets the person tick the team for that
 * event. The loading methods fill the dates and the invitees by event, and rows, counts, widths
 * and portraits are computed from these signals. A column index means the same event in the dates,
 * in each row's eventsData and in the counts, so their order must stay aligned. Ticks stay local
 * until confirmSelection turns them into a change for the callback. Only nearby rows and columns
 * are drawn, which is why the visible area has to be measured again after loading or resizing.
 */
import {
  afterRenderEffect,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { TeamRequirementsService } from '@app/payments/invoices/data/team-requirements.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { scaleWithFontSize } from '@app/shared/data/row-height';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { scrollWhenVisible } from '@app/shared/scroll-when-visible';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { VirtualList } from '@app/shared/virtual-list';
import { VisibleColumns } from '@app/shared/visible-columns';
import { currentResponse, isCancelled, isDraftSelected, isSelected } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { ClubSeason } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import {
  availabilityRows,
  draftTeamChange,
  type AvailabilityRow,
  type DraftChange,
} from '../data/availability-grid';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';

/**
 * Applies to both sides, so the first view covers about twelve weeks.
 */
const WEEKS_AROUND_EVENT = 6;
/** Sizes in pixels: the height of a row and of the heading, and the widths of the columns. */
const ROW_HEIGHT = 61;
const HEADING_HEIGHT = 64;
const NAME_WIDTH = 148;
const DATE_WIDTH = 54;
/** The width of the event's column while members can be selected in it. */
const SELECTING_DATE_WIDTH = 84;

/**
 * A table of a team's members by dates, with their answers and selections. The team of one event can be selected here.
 */
@Component({
  selector: 'app-long-term-availability',
  imports: [ionic, ModalHeadComponent, DateTimePipe, NotLoadedComponent, TranslatePipe, UserImageComponent],
  templateUrl: './long-term-availability.page.html',
  styleUrl: './long-term-availability.page.css',
  host: { '(window:resize)': 'updateVisibleColumns()' },
})
export class LongTermAvailabilityComponent extends FormScreen<void> {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly teamRequirements = inject(TeamRequirementsService);
  private readonly contacts = toSignal(inject(AddressBookService).viewAddressBook);

  readonly contactLabels = input.required<ContactLabel[]>();
  readonly event = input.required<EventFixture | undefined>();
  /** Whether members can be ticked for this event from the beginning. */
  readonly selectMode = input.required<boolean>();
  /** Applies the ticks. The table closes if this returns true. */
  readonly callBack = input.required<((change: DraftChange) => Promise<boolean>) | undefined>();
  /**
   * Ids of accounts that are ticked in addition to the selected invitees when selecting starts.
   */
  readonly preliminarySelection = input.required<number[]>();

  protected readonly heading = computed(() => {
    const labels = this.contactLabels();
    // Labels of archived seasons are left out of the heading, unless the label is the only one. A
    // current label A and an archived label B give "A", while B alone gives "B".
    const currentLabels = labels.filter(({ archiveSeasonId }) => !(archiveSeasonId > 0));
    const namedLabels = labels.length === 1 ? labels : currentLabels;
    return namedLabels.map(({ name }) => name).join(', ');
  });
  protected readonly loading = signal(true);
  /** Whether the answers couldn't be loaded. Empty cells would mean that nobody has answered. */
  protected readonly hasLoadFailed = signal(false);
  protected readonly selecting = signal(false);
  /**
   * A signal compares by reference, so a change has to set a new Set instead of altering this one.
   */
  protected readonly checked = signal<ReadonlySet<number>>(new Set());
  /**
   * Stays true after a tick is taken back, because it records that something was touched and
   * doesn't compare with the start.
   */
  private readonly hasChangedSelection = signal(false);
  protected readonly hasChanges = computed(() => this.selecting() && this.hasChangedSelection());
  protected readonly theDates = signal<EventFixture[]>([]);
  /**
   * The invited people of each event by the event's id. It is replaced together with theDates, so
   * both belong to the same load.
   */
  private readonly inviteesByEvent = signal<ReadonlyMap<number, EventUser[]>>(new Map());
  private readonly season = signal<ClubSeason | false>(false);
  /**
   * Remembers which ends the person has extended, so later loads keep the longer range.
   */
  private readonly seasonExtent = signal({ toSeasonStart: false, toSeasonEnd: false });
  protected readonly answerIcons = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  protected readonly answers: ResponseType[] = ['Yes', 'Maybe', 'No'];

  /**
   * This is -1 until the dates are loaded. Lookups with it then give undefined.
   */
  protected readonly eventColumn = computed(() =>
    this.theDates().findIndex(({ eventFixtureId }) => eventFixtureId === this.event()?.eventFixtureId),
  );
  protected readonly teamMembers = computed(() => {
    const event = this.event();
    // The rows are empty during every load, so the table doesn't mix old dates with new answers.
    if (!event || this.loading()) return [];

    const rows = availabilityRows(
      this.contacts() ?? [],
      this.theDates(),
      this.inviteesByEvent(),
      event,
      this.preliminarySelection(),
    );
    const rowsById = new Map(rows.map((row) => [row.contact.userAccountId, row]));
    const sortedMembers = this.contactUtils.sortContacts(rows.map(({ contact }) => contact));
    // Sorting works on contacts alone, so each row is found again by the account's id. A contact
    // without a row is dropped.
    return sortedMembers.flatMap(({ userAccountId }) => rowsById.get(userAccountId) ?? []);
  });
  /**
   * Counts the rows with a tick. A ticked id that has no row in the table isn't included.
   */
  protected readonly chosenCount = computed(
    () => this.teamMembers().filter(({ contact }) => this.checked().has(contact.userAccountId)).length,
  );
  protected readonly answerCounts = computed(() =>
    this.theDates().map((_, columnIndex) => {
      const invitees = this.teamMembers().map(({ eventsData }) => eventsData[columnIndex]);
      const countAnswers = (answer: ResponseType) =>
        invitees.filter((invitee) => currentResponse(invitee) === answer).length;
      // Selection and answers are counted separately: a selected member who answered Yes is in
      // both numbers.
      return {
        selected: invitees.filter(isSelected).length,
        Yes: countAnswers('Yes'),
        Maybe: countAnswers('Maybe'),
        No: countAnswers('No'),
      };
    }),
  );
  /**
   * For an event on 15 June, the range runs from the start of 4 May to the start of 28 July. The
   * additional day includes the whole of 27 July.
   */
  private readonly dateRange = computed(() => {
    const eventDay = this.dates.fromMillis(this.event()?.startDate ?? Date.now()).startOf('day');
    const start = eventDay.minus({ weeks: WEEKS_AROUND_EVENT }).toMillis();
    const end = eventDay.plus({ weeks: WEEKS_AROUND_EVENT, days: 1 }).toMillis();
    const season = this.season();
    // Zero stands for an unknown season, so hasEarlier also requires a value above 0. The start
    // should be extended only when a season is known, since the smaller of the two values would
    // otherwise be 0.
    const seasonStart = season ? season.startTimestamp : 0;
    const seasonEnd = season ? season.endTimestamp : 0;
    const { toSeasonStart, toSeasonEnd } = this.seasonExtent();
    return {
      start: toSeasonStart ? Math.min(start, seasonStart) : start,
      end: toSeasonEnd ? Math.max(end, seasonEnd) : end,
      hasEarlier: !toSeasonStart && seasonStart > 0 && seasonStart < start,
      hasLater: !toSeasonEnd && seasonEnd > end,
    };
  });
  protected readonly showGoToSeasonStart = computed(() => this.dateRange().hasEarlier);
  protected readonly showGoToSeasonEnd = computed(() => this.dateRange().hasLater);
  /** Whether the members have paid what the team requires. Only people who select the team see this. */
  private readonly requirements = resource({
    params: shallowEqualComputed(() => {
      const canSelectTeam = !!this.callBack();
      // Undefined parameters keep the resource from loading, both without a callback and while the
      // rows are still empty.
      if (!canSelectTeam || this.loading()) return undefined;
      const memberIds = this.teamMembers().map(({ contact }) => contact.userAccountId);
      // Joins the ids into a text such as "4,9". As long as the members and their order stay the
      // same, the value is equal and no new request is made. No members give undefined.
      return memberIds.join() || undefined;
    }),
    loader: () =>
      this.teamRequirements.getRequirements(
        this.contactLabels().map(({ contactLabelId }) => contactLabelId),
        untracked(this.teamMembers).map(({ contact }) => contact),
      ),
  });
  /** The members with what their portraits show, by their id. */
  protected readonly portraits = computed(() => {
    // The value of a resource that has failed can't be read without an error, so hasValue is asked
    // first. Until then the portraits appear without requirements.
    const requirementsById = this.requirements.hasValue() ? this.requirements.value().members : undefined;
    return new Map(
      this.teamMembers().map(({ contact }) => {
        const { checkedMembership, products } = requirementsById?.get(contact.userAccountId) ?? {};
        // Copies the contact, so the payment state doesn't end up in the object from the address
        // book.
        return [contact.userAccountId, { contact: { ...contact, checkedMembership }, products }];
      }),
    );
  });
  private readonly column = viewChild<ElementRef<HTMLElement>>('column');
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  /** Draws only the visible rows. A large squad over a whole season has too many cells for a phone. */
  protected readonly list = new VirtualList<AvailabilityRow>({
    rows: this.teamMembers,
    // The account's id identifies a row even when sorting moves it.
    key: ({ contact }) => contact.userAccountId,
    estimatedHeight: () => ROW_HEIGHT,
    scroller: this.scroller,
    body: this.body,
    coveredHeight: () => HEADING_HEIGHT,
  });
  // Calculated only once, because each call measures the page.
  protected readonly nameWidth = scaleWithFontSize(NAME_WIDTH);
  private readonly dateWidths = {
    shown: scaleWithFontSize(DATE_WIDTH),
    choosing: scaleWithFontSize(SELECTING_DATE_WIDTH),
  };
  /**
   * The event's column becomes wider during selection to make room for the checkboxes. The table's
   * width and the drawn columns both use this function, so they stay in step.
   */
  protected readonly columnWidth = (columnIndex: number) => {
    const hasCheckboxes = columnIndex === this.eventColumn() && this.selecting();
    return hasCheckboxes ? this.dateWidths.choosing : this.dateWidths.shown;
  };
  /**
   * Before scaling with the font size, 10 dates during selection need 148 + 9 × 54 + 84 = 718
   * pixels. With the column for later dates it is 866.
   */
  protected readonly tableWidth = computed(() => {
    const dateWidths = this.theDates().map((_, columnIndex) => this.columnWidth(columnIndex));
    const datesWidth = dateWidths.reduce((sum, width) => sum + width, 0);
    // At the end, there may be a second column as wide as that of the names, with a button for more dates.
    const nameColumnCount = this.showGoToSeasonEnd() ? 2 : 1;
    return this.nameWidth * nameColumnCount + datesWidth;
  });
  private readonly visibleColumns = new VisibleColumns();
  /** The dates that are visible or nearly so. All others are drawn as one empty cell on each side. */
  protected readonly nearbyColumns = computed(() => {
    // An entry without a span is a drawn date. With a span it is one empty cell that starts at
    // that index and covers as many columns.
    const cells: { at: number; span?: number }[] = [];
    // The dates begin to the right of the names, so their positions are counted from there.
    let end = this.nameWidth;
    for (const at of this.theDates().keys()) {
      const start = end;
      end += this.columnWidth(at);
      const last = cells.at(-1);
      // The event's column is drawn wherever the table is scrolled. With 8 dates, the event at
      // index 4 and columns 3 to 5 visible, the result is a gap of 3, the columns 3, 4 and 5, and
      // a gap of 2.
      if (at === this.eventColumn() || this.visibleColumns.isDrawn(start, end - start)) {
        cells.push({ at });
      } else if (last?.span) {
        last.span++;
      } else {
        cells.push({ at, span: 1 });
      }
    }
    return cells;
  });
  /**
   * The number of the latest load. An earlier load notices by it that its result is out of date.
   */
  private loadCount = 0;

  protected readonly confirmSelection = new Task(async () => {
    // Compares the ticks with the members' places in this event, so the callback receives a change
    // and not just a list of ids.
    const change = draftTeamChange(
      this.teamMembers(),
      (member) => this.inviteeOfEvent(member),
      this.checked(),
    );
    const isApplied = await this.callBack()?.(change);
    // The table stays open if the callback doesn't return true, and the ticks are kept for another
    // try.
    if (isApplied) {
      await this.close();
    }
  });

  constructor() {
    super();
    // Loads again when the event changes. Without untracked, signals read while the load starts
    // would also trigger it.
    effect(() => {
      if (this.event()) {
        untracked(() => void this.loadTable());
      }
    });
    // As a computed boolean, it notifies the effect only when the table changes between empty and
    // filled. Reading the members directly would scroll back to the event whenever a row changes.
    const hasMembers = computed(() => this.teamMembers().length > 0);
    afterRenderEffect(() => {
      if (!hasMembers()) return;
      const eventDate = this.column()?.nativeElement.closest('th');
      if (eventDate) {
        scrollWhenVisible(eventDate, { inline: 'center', block: 'nearest' });
      }
      // After more weeks are loaded, other columns are visible.
      untracked(() => this.updateVisibleColumns());
    });
  }

  protected async loadTable(): Promise<void> {
    const season = await this.products.getCurrentClubSeason();
    // Stored before the events are requested, because the date range needs the season's limits if
    // the person has already extended it.
    this.season.set(season || false);
    await this.getStats();
    // Without this check on selecting, loading again would reset ticks that the person has already
    // made. After a failure there are no reliable invitees to start from.
    const canSelect = !this.hasLoadFailed() && !this.selecting();
    if (this.selectMode() && canSelect) {
      this.startMultiSelect();
    }
  }

  protected loadToStart(): Promise<void> {
    // The range is computed from this signal, so it has to be set before getStats reads the range.
    this.seasonExtent.update((span) => ({ ...span, toSeasonStart: true }));
    return this.getStats();
  }

  protected loadToEnd(): Promise<void> {
    this.seasonExtent.update((span) => ({ ...span, toSeasonEnd: true }));
    return this.getStats();
  }

  private async getStats(): Promise<void> {
    const event = this.event();
    if (!event) return;

    this.loadCount++;
    // Each call keeps its own number. If calls 1 and 2 overlap, call 1 finds the counter at 2 when
    // it finishes and leaves the state alone.
    const currentLoad = this.loadCount;
    this.loading.set(true);
    const { start, end } = this.dateRange();
    const teamEvents = await this.events.getClubEvents(
      start,
      end,
      ['Fixture', 'Training'],
      event.contactLabelIds,
    );
    // The event itself is taken out here and added again below. It therefore has exactly one
    // column, even if it is cancelled or wasn't among the results.
    const otherEvents = (teamEvents || []).filter(
      (teamEvent) => !isCancelled(teamEvent) && teamEvent.eventFixtureId !== event.eventFixtureId,
    );
    const events = this.eventUtils.eventSort([...otherEvents, event]);
    // If the events couldn't be loaded, this stays falsy and the request for invitees is skipped.
    const inviteesByEvent = teamEvents && (await this.loadInvitees(events));
    // The person has asked for more weeks in the meantime.
    if (currentLoad !== this.loadCount) return;

    // After a failure the previous dates and answers remain in their signals, and only the flag
    // tells that they weren't refreshed.
    this.hasLoadFailed.set(!inviteesByEvent);
    if (inviteesByEvent) {
      this.theDates.set(events);
      this.inviteesByEvent.set(inviteesByEvent);
    }
    // Reached only by the latest load, so an outdated one can't end the loading state too early.
    this.loading.set(false);
  }

  private async loadInvitees(events: readonly EventFixture[]) {
    const eventIds = events.map(({ eventFixtureId }) => eventFixtureId);
    // False marks a failure and differs from an empty map, which would mean that nobody is
    // invited.
    return this.events.getEventFixturesUsers(eventIds).catch(() => false as const);
  }

  protected updateVisibleColumns(): void {
    this.visibleColumns.updateArea(this.scroller()?.nativeElement);
  }

  protected startMultiSelect(): void {
    // Use the invited people, because the list of members may still be loading.
    const invitees = this.inviteesByEvent().get(this.event()?.eventFixtureId ?? 0) ?? [];
    // Drafts are ticked as well, so an unfinished selection can be continued.
    const selectedInvitees = invitees.filter((invitee) => isSelected(invitee) || isDraftSelected(invitee));
    const selectedIds = selectedInvitees.map(({ userAccountId }) => userAccountId);
    // Ids that occur in both lists are kept once. The ticks set here are the starting point, so
    // the mark for changes is cleared next.
    this.checked.set(new Set([...selectedIds, ...this.preliminarySelection()]));
    this.hasChangedSelection.set(false);
    this.selecting.set(true);
  }

  protected toggleSelect({ contact }: AvailabilityRow): void {
    const { userAccountId } = contact;
    // Works on a copy, because setting the same Set again wouldn't notify anything that depends on
    // it.
    const checkedIds = new Set(this.checked());
    if (checkedIds.has(userAccountId)) {
      checkedIds.delete(userAccountId);
    } else {
      checkedIds.add(userAccountId);
    }
    this.checked.set(checkedIds);
    this.hasChangedSelection.set(true);
  }

  protected inviteeOfEvent({ eventsData }: AvailabilityRow): EventUser | undefined {
    // Undefined if the member has no place in the event or the event's column isn't known yet.
    return eventsData[this.eventColumn()];
  }

  protected isPicked(place: EventUser | undefined): boolean {
    return isSelected(place);
  }

  /**
   * The template can reach only members of the class, so the imported functions are made available
   * here.
   */
  protected readonly isDraftSelected = isDraftSelected;
  protected readonly currentResponse = currentResponse;

  /** Whether somebody was marked as absent from a training. People without a mark aren't absent. */
  protected wasAbsent({ selected }: EventUser, columnIndex: number): boolean {
    const isTraining = this.theDates()[columnIndex]?.eventType === 'Training';
    // For a training, -2 counts as absent, while -1 and 0 don't.
    const isMarkedAsAbsent = selected < -1;
    return isTraining && isMarkedAsAbsent;
  }

  /** Whether the month changes between the previous column and this one. */
  protected isNewMonth(columnIndex: number): boolean {
    const events = this.theDates();
    // The year is part of the comparison, so March of one year differs from March of the next.
    const monthOf = (event?: EventFixture) => event && this.dates.toFormat(event.startDate, 'LLLL yyyy');
    // Before the first column there is no event, so the first date begins a new month.
    return monthOf(events[columnIndex]) !== monthOf(events[columnIndex - 1]);
  }
}
