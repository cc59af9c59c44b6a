import { NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  booleanAttribute,
  Component,
  computed,
  contentChild,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  TemplateRef,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateSuffixPipe } from '@app/platform/pipes/date-suffix.pipe';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { VirtualList } from '@app/shared/virtual-list';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { type CalendarRow, calendarRows, firstEventRowFrom } from '../data/calendar-rows';
import { CompetitionsService } from '../data/competitions.service';
import { EventItemComponent } from './event-item.component';
import { EventTableRowComponent } from './event-table-row.component';

/** The estimated heights of rows that haven't been drawn yet, in pixels. */
const ESTIMATED_CARD_HEIGHTS = { event: 145, month: 46, day: 46, today: 36, start: 170, end: 170 };
const TABLE_ROW_HEIGHT = 48;
const TABLE_HEADER_HEIGHT = 40;

/** The distance between an event and the top of the list after scrolling, in pixels. */
const MARGIN_ABOVE_EVENT = 12;

/** The columns of the table, each with its CSS class and the key of its heading. */
const columns = [
  ['day', 'date'],
  ['clock', 'time'],
  ['what', 'event'],
  ['where', 'where'],
  ['result', 'score'],
  ['kind', 'type'],
  ['league', 'competition'],
  ['ground', 'venue'],
  ['squads', 'teams'],
  ['you', 'you'],
] as const;

/**
 * A list of events, as cards or as a table. It can contain thousands of events, and marks today. The template `#start`
 * is shown before the first event, and `#end` after the last.
 */
@Component({
  selector: 'app-calendar-list',
  imports: [
    DateSuffixPipe,
    DateTimePipe,
    EventItemComponent,
    EventTableRowComponent,
    NgTemplateOutlet,
    TranslatePipe,
  ],
  templateUrl: './calendar-list.component.html',
  styleUrl: './calendar-list.component.css',
})
export class CalendarListComponent {
  private readonly dates = inject(DateTimeService);

  readonly events = input.required<readonly EventFixture[]>();
  readonly layout = input<'standard' | 'grid'>('standard');
  readonly headings = input<'month' | 'day'>('month');
  readonly startOfToday = input.required<number>();
  /** The path at which events open. The event's id is added to it. If the path is empty, events can't be opened. */
  readonly path = input('');
  /** The id of the event that is open beside the list. */
  readonly openEventId = input(0);
  readonly showMatchFees = input(false);
  /**
   * The member whose calendar this is, if it isn't the signed-in person's own. The list then shows this member's
   * answers.
   */
  readonly person = input<Contact>();
  readonly isClubFixtures = input(false, { transform: booleanAttribute });
  /** The time at which the list starts. */
  readonly startsAt = input.required<number>();
  /** Emits the day at the top after the person has scrolled. */
  readonly scrolledTo = output<number>();

  protected readonly startTemplate = contentChild<TemplateRef<unknown>>('start');
  protected readonly endTemplate = contentChild<TemplateRef<unknown>>('end');
  protected readonly competitions = toSignal(inject(CompetitionsService).watchCompetitions);
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  protected readonly isTable = computed(() => this.layout() === 'grid');
  private readonly rows = computed(() => {
    const rows = calendarRows(this.events(), this.startOfToday(), this.dates, this.headings());
    return this.isTable() ? rows.filter(({ kind }) => kind !== 'month' && kind !== 'day') : rows;
  });
  protected readonly list = new VirtualList<CalendarRow>({
    rows: this.rows,
    key: (row) => this.rowKey(row),
    estimatedHeight: ({ kind }) => {
      const isTableRow = this.isTable() && kind === 'event';
      return isTableRow ? TABLE_ROW_HEIGHT : ESTIMATED_CARD_HEIGHTS[kind];
    },
    scroller: this.scroller,
    body: this.body,
    coveredHeight: () => (this.isTable() ? TABLE_HEADER_HEIGHT : 0),
    canReachTop: ({ kind }) => kind === 'today',
    onTopRowChange: (row) => this.scrolledTo.emit(row.startDate),
  });

  protected readonly columns = columns;
  /** The list is hidden until it has reached its first position. */
  protected readonly hasInitialPosition = signal(false);

  constructor() {
    // Scroll after `list` has updated its rows. It does so in an `afterRenderEffect`, too, which was created earlier.
    afterRenderEffect(() => {
      if (!this.scroller() || !this.body()) return;
      this.layout();
      untracked(() => void this.scrollToInitialPosition());
    });
  }

  /** Scrolls to the given event, or to the first one from `time` on. If there is none, scrolls to the last event. */
  async scrollToEventFrom(time: number, eventFixtureId?: number): Promise<void> {
    const eventRow = this.rows().find(({ key }) => key === eventFixtureId);
    const startOfDay = this.dates.fromMillis(time).startOf('day').toMillis();
    if (!eventRow && startOfDay === this.startOfToday()) {
      await this.scrollToToday();
      return;
    }
    const targetRow = eventRow ?? this.findRowFrom(time);
    if (targetRow) {
      await this.scrollToRow(targetRow);
    }
  }

  private async scrollToRow(row: CalendarRow, { glides = true } = {}): Promise<void> {
    const margin = row.kind === 'event' ? MARGIN_ABOVE_EVENT : 0;
    await this.list.scrollToRow(this.rowKey(row), { glides, margin });
  }

  async scrollToToday({ glides = true } = {}): Promise<void> {
    const rows = this.rows();
    const todayIndex = rows.findIndex(({ kind }) => kind === 'today');
    const previousRow = rows[todayIndex - 1];
    const areAllEventsOver = rows[todayIndex + 1]?.kind === 'end';
    const showsLastEvent = areAllEventsOver && previousRow?.kind === 'event';
    const targetRow = showsLastEvent ? previousRow : rows[todayIndex];
    if (targetRow) {
      await this.list.scrollToRow(this.rowKey(targetRow), { glides });
    }
  }

  /** False while another page covers the list. */
  isOnScreen(): boolean {
    return !!this.scroller()?.nativeElement.clientHeight;
  }

  /**
   * How far today is from the top of the visible part, as a multiple of its height. Positive if today is further down.
   */
  distanceToToday(): number {
    const visibleHeight = this.scroller()?.nativeElement.clientHeight;
    if (!visibleHeight) return 0;

    const todayKey = this.isTable() ? 'table today' : 'today';
    const distance = this.list.distanceTo(todayKey) ?? 0;
    return distance / visibleHeight;
  }

  private async scrollToInitialPosition(): Promise<void> {
    this.hasInitialPosition.set(false);
    const startsToday = this.startsAt() === this.startOfToday();
    const firstRow = startsToday ? undefined : this.findRowFrom(this.startsAt());
    if (firstRow) {
      await this.scrollToRow(firstRow, { glides: false });
    } else {
      await this.scrollToToday({ glides: false });
    }
    this.hasInitialPosition.set(true);
  }

  /** Finds the first event from `time` on, or the heading of its day. This row is then scrolled to the top. */
  private findRowFrom(time: number): CalendarRow | undefined {
    const rows = this.rows();
    const eventRow = firstEventRowFrom(rows, time);
    // For a month before all events, show the start of the list, where earlier events can be loaded.
    const [startRow] = rows;
    const isBeforeAllEvents =
      !!startRow && time < this.dates.fromMillis(startRow.startDate).startOf('month').toMillis();
    if (isBeforeAllEvents && this.startTemplate()) return startRow;

    const previousRow = eventRow && rows[rows.indexOf(eventRow) - 1];
    return previousRow?.kind === 'day' ? previousRow : eventRow;
  }

  private rowKey({ key }: CalendarRow): unknown {
    return this.isTable() ? `table ${key}` : key;
  }
}
