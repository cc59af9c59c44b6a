import {
  afterRenderEffect,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  model,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { VirtualList } from '@app/shared/virtual-list';
import { isSelected } from '@common/events';
import { ageGroupOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRightsService } from '../data/event-rights.service';
import type { SelectionRow } from '../data/invitee-order';
import { SelectionBoardService, type SelectionColumn } from '../data/selection-board.service';
import { isDraft } from '../data/teamsheet.service';
import { AttendanceSummaryComponent } from './attendance-summary.component';

export type Move = 'selectForEvent' | 'addToEvent' | 'makeAvailable';

export interface PositionEdit {
  tap: Event;
  row: SelectionRow;
  currentValue: string;
}

interface Footer {
  /** The first player who is only in the draft. */
  makeLive?: SelectionRow;
  /** The reader's own row, if they are in the team. */
  canChat?: SelectionRow;
}

interface Item {
  key: string;
  heading?: string;
  count?: number;
  isFirst?: boolean;
  footer?: Footer;
  row?: SelectionRow;
}

const HEADING = 44;
const PERSON = 56;

/** An event of the day with its invited people by their answers, or the squad of a team. */
@Component({
  selector: 'app-selection-column',
  imports: [
    ionic,
    AttendanceSummaryComponent,
    ContactLabelIconComponent,
    DateTimePipe,
    NotLoadedComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './selection-column.component.html',
  styleUrl: './selection-column.component.css',
})
export class SelectionColumnComponent {
  protected readonly board = inject(SelectionBoardService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly user = inject(EventRightsService).currentUser;

  readonly column = input.required<SelectionColumn>();
  /** Whether marked people can be moved to this event. */
  readonly moves = input(false);
  readonly closed = model(false);
  readonly showDetails = model(true);
  readonly openEvent = output();
  readonly moved = output<Move>();
  readonly tapped = output<SelectionRow>();
  readonly editPosition = output<PositionEdit>();
  readonly draftPopover = output<Event>();
  readonly setLive = output();
  readonly matchDayChat = output();

  protected readonly event = computed(() => this.column().event);
  protected readonly fullTitle = computed(() => {
    const { contactLabel, title, event } = this.column();
    return [event && contactLabel?.name, title].filter(Boolean).join(' ');
  });
  /** For example "Start 14:00 · meet 13:15 · Home". */
  protected readonly details = computed(() => {
    const event = this.event();
    if (!event) return this.language.text('selectionManager.noEvent');
    const { homeFixture, meetTime, matchTime, eventType } = event;
    const time = (millis: number) => this.dates.toFormat(millis, 'HH:mm');
    return [
      matchTime > 0
        ? this.language.text('selectionManager.start', { time: time(matchTime) })
        : this.language.text('event.timeTBC'),
      meetTime > 0 && this.language.text('selectionManager.meet', { time: time(meetTime) }),
      eventType === 'Fixture' && homeFixture !== 'Unknown' && this.language.text(`event.${homeFixture}`),
    ]
      .filter(Boolean)
      .join(' · ');
  });
  protected readonly rows = computed(() => this.board.rowsOf(this.column()));
  protected readonly isLost = computed(
    () => this.board.lacksInvited() && !!this.event() && !this.event()?.eventUsersData,
  );
  protected readonly marked = computed(
    () => new Set(this.board.selectedInviteUsers().map(({ row }) => row.eventUser.userAccountId)),
  );
  protected readonly pending = computed(() => this.board.pendingIn(this.column().id));
  private readonly items = computed<Item[]>(() => {
    const rows = this.rows() ?? [];
    const lists = new Map<string, SelectionRow[]>();
    for (const row of rows) {
      lists.set(row.eventStatus, [...(lists.get(row.eventStatus) ?? []), row]);
    }
    return [...lists].flatMap(([heading, list], index) => {
      const footer = heading === 'selected' && this.myFooterFn(list);
      return [
        { key: heading, heading, count: list.length, isFirst: !index },
        ...list.map((row) => ({ key: `${row.eventUser.userAccountId}`, row })),
        ...(footer ? [{ key: 'footer', footer }] : []),
      ];
    });
  });

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  /** Whether the person has scrolled. Until then, the list stays at its top, even while more members are loaded. */
  private readonly isMoved = signal(false);
  protected readonly list = new VirtualList<Item>({
    rows: this.items,
    key: ({ key }) => key,
    estimatedHeight: ({ row }) => (row ? PERSON : HEADING),
    scroller: this.scroller,
    body: this.body,
    view: () => this.isMoved() || this.items(),
  });

  private shownPending: ReadonlySet<number> = new Set();

  constructor() {
    effect(() => {
      for (const name of ['scroll', 'pointerdown']) {
        const heard = () => this.isMoved.set(true);
        this.scroller()?.nativeElement.addEventListener(name, heard, { once: true, passive: true });
      }
    });
    // Somebody who was just moved here may stand above the visible part of the list.
    afterRenderEffect(() => {
      const pending = this.pending();
      const [moved] = [...pending].filter((id) => !this.shownPending.has(id));
      this.shownPending = pending;
      if (moved) {
        void this.list.scrollToRow(`${moved}`, { margin: HEADING });
      }
    });
  }

  /** Only matches have a team to select. In a training, being selected means that somebody was present. */
  protected readonly moveButtons = computed((): Move[] => {
    const others: Move[] = ['addToEvent', 'makeAvailable'];
    return this.event()?.eventType === 'Fixture' ? ['selectForEvent', ...others] : others;
  });
  protected readonly marks = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  protected readonly isDraft = isDraft;

  /** What can be done with a team that has no unsaved changes. */
  private myFooterFn(team: readonly SelectionRow[]): Footer | undefined {
    if (this.pending().size) return undefined;
    const me = this.user().userAccountId;
    const makeLive = team.find(({ eventUser }) => isDraft(eventUser));
    const canChat = team.find(({ eventUser }) => isSelected(eventUser) && eventUser.userAccountId === me);
    return makeLive || canChat ? { makeLive, canChat } : undefined;
  }

  protected isYoung(contact: Contact | undefined): boolean {
    return !!contact && ageGroupOf(contact) === 'under18';
  }

  /** The position in this event, or else the usual one. The text also contains the shirt number. */
  protected positionOf({ position, contact }: EventUser): { value: string; text: string } {
    const { shirtNo, position: usual = '' } = contact?.address.position ?? {};
    const value = position || usual;
    return { value, text: value && [shirtNo, value].filter(Boolean).join(' · ') };
  }
}
