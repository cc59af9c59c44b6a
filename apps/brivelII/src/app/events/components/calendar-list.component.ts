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
    key: ({ key }) => (this.isTable() ? `table ${key}` : key),
    estimatedHeight: ({ kind }) =>
      this.isTable() && kind === 'event' ? TABLE_ROW_HEIGHT : ESTIMATED_CARD_HEIGHTS[kind],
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
    // `list` updates its rows in an effect of the same kind. This effect is created later, so that it runs after that
    // one.
    afterRenderEffect(() => {
      if (!this.scroller() || !this.body()) return;
      this.layout();
      untracked(() => void this.scrollToInitialPosition());
    });
  }

  /** Scrolls to the given event, or to the first one from `time` on. If there is none, scrolls to the last event. */
  async scrollToEventFrom(time: number, eventFixtureId?: number): Promise<void> {
    const named = this.rows().find(({ key }) => key === eventFixtureId);
    const day = this.dates.fromMillis(time).startOf('day').toMillis();
    if (!named && day === this.startOfToday()) return this.scrollToToday();
    const row = named ?? this.findRowFrom(time);
    if (row) {
      await this.list.scrollToRow(this.rowKey(row), { margin: row.kind === 'event' ? 12 : 0 });
    }
  }

  async scrollToToday(glides = true): Promise<void> {
    const rows = this.rows();
    const today = rows.findIndex(({ kind }) => kind === 'today');
    // If all events are over, show the last one.
    const [before, isLast] = [rows[today - 1], rows[today + 1]?.kind === 'end'];
    const row = isLast && before?.kind === 'event' ? before : rows[today];
    if (row) {
      await this.list.scrollToRow(this.rowKey(row), { glides });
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
    const height = this.scroller()?.nativeElement.clientHeight;
    return height ? (this.list.distanceTo(this.isTable() ? 'table today' : 'today') ?? 0) / height : 0;
  }

  private async scrollToInitialPosition(): Promise<void> {
    this.hasInitialPosition.set(false);
    const isToday = this.startsAt() === this.startOfToday();
    const row = isToday ? undefined : this.findRowFrom(this.startsAt());
    if (row) {
      await this.list.scrollToRow(this.rowKey(row), { glides: false, margin: row.kind === 'event' ? 12 : 0 });
    } else {
      await this.scrollToToday(false);
    }
    this.hasInitialPosition.set(true);
  }

  /** Finds the first event from `time` on, or the heading of its day. This row is then scrolled to the top. */
  private findRowFrom(time: number): CalendarRow | undefined {
    const rows = this.rows();
    const row = firstEventRowFrom(rows, time);
    // For a month before all events, show the start of the list, where earlier events can be loaded.
    const [start] = rows;
    const isBefore = !!start && time < this.dates.fromMillis(start.startDate).startOf('month').toMillis();
    if (isBefore && this.startTemplate()) return start;

    const before = row && rows[rows.indexOf(row) - 1];
    return before?.kind === 'day' ? before : row;
  }

  private rowKey({ key }: CalendarRow): unknown {
    return this.isTable() ? `table ${key}` : key;
  }
}
