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
import { type CalendarRow, calendarRows, rowFrom } from '../data/calendar-rows';
import { CompetitionsService } from '../data/competitions.service';
import { EventItemComponent } from './event-item.component';
import { EventTableRowComponent } from './event-table-row.component';

/** About how high a row is before it was drawn, as cards and in the table. */
const HEIGHTS = { event: 145, month: 46, day: 46, today: 36, start: 170, end: 170 };
const TABLE_ROW = 48;
const TABLE_HEAD = 40;

/** The table's columns, by class and name. */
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
 * Thousands of events as cards or as a table, in their order, with today marked. A template `#start` stands before the
 * first of them, `#end` after the last.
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
  /** Where an event opens: its id follows. Without it the cards only show. */
  readonly path = input('');
  /** The event that is open beside the list. */
  readonly openId = input(0);
  readonly showMatchFees = input(false);
  /** Whose calendar it is, when it is another member's: then their answers count. */
  readonly person = input<Contact>();
  readonly isClubFixtures = input(false, { transform: booleanAttribute });
  /** Where the list stands at first. */
  readonly startsAt = input.required<number>();
  /** The day at the top, after the person scrolled there. */
  readonly scrolledTo = output<number>();

  protected readonly start = contentChild<TemplateRef<unknown>>('start');
  protected readonly end = contentChild<TemplateRef<unknown>>('end');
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
    height: ({ kind }) => (this.isTable() && kind === 'event' ? TABLE_ROW : HEIGHTS[kind]),
    scroller: this.scroller,
    body: this.body,
    covered: () => (this.isTable() ? TABLE_HEAD : 0),
    reaches: ({ kind }) => kind === 'today',
    scrolled: (row) => this.scrolledTo.emit(row.startDate),
  });

  protected readonly columns = columns;
  /** Hidden until it stands where it begins. */
  protected readonly isPlaced = signal(false);

  constructor() {
    // After the list has taken its rows, which it does in the same way.
    afterRenderEffect(() => {
      if (!this.scroller() || !this.body()) return;
      this.layout();
      untracked(() => void this.place());
    });
  }

  /** The named event comes to the top, or the first from a time on, or the last one when none follows. */
  async showFrom(time: number, eventFixtureId?: number): Promise<void> {
    const named = this.rows().find(({ key }) => key === eventFixtureId);
    const day = this.dates.fromMillis(time).startOf('day').toMillis();
    if (!named && day === this.startOfToday()) return this.showToday();
    const row = named ?? this.rowFrom(time);
    if (row) {
      await this.list.show(this.keyOf(row), { margin: row.kind === 'event' ? 12 : 0 });
    }
  }

  async showToday(glides = true): Promise<void> {
    const rows = this.rows();
    const today = rows.findIndex(({ kind }) => kind === 'today');
    // When all has passed, the last of it is still worth seeing.
    const [before, isLast] = [rows[today - 1], rows[today + 1]?.kind === 'end'];
    const row = isLast && before?.kind === 'event' ? before : rows[today];
    if (row) {
      await this.list.show(this.keyOf(row), { glides });
    }
  }

  /** False while another page lies over it. */
  isOnScreen(): boolean {
    return !!this.scroller()?.nativeElement.clientHeight;
  }

  /** How many windows away today is: above zero when it is further down. */
  awayFromToday(): number {
    const height = this.scroller()?.nativeElement.clientHeight;
    return height ? (this.list.distanceTo(this.isTable() ? 'table today' : 'today') ?? 0) / height : 0;
  }

  private async place(): Promise<void> {
    this.isPlaced.set(false);
    const isToday = this.startsAt() === this.startOfToday();
    const row = isToday ? undefined : this.rowFrom(this.startsAt());
    if (row) {
      await this.list.show(this.keyOf(row), { glides: false, margin: row.kind === 'event' ? 12 : 0 });
    } else {
      await this.showToday(false);
    }
    this.isPlaced.set(true);
  }

  /** The name of a day belongs to its first event. */
  private rowFrom(time: number): CalendarRow | undefined {
    const rows = this.rows();
    const row = rowFrom(rows, time);
    // Of a month before all of them only the way to earlier ones can tell.
    const [start] = rows;
    const isBefore = !!start && time < this.dates.fromMillis(start.startDate).startOf('month').toMillis();
    if (isBefore && this.start()) return start;

    const before = row && rows[rows.indexOf(row) - 1];
    return before?.kind === 'day' ? before : row;
  }

  private keyOf({ key }: CalendarRow): unknown {
    return this.isTable() ? `table ${key}` : key;
  }
}
