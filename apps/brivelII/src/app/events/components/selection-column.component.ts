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

interface ColumnFooter {
  /** The first player who is only in the draft. */
  makeLive?: SelectionRow;
  /** The signed-in person's own row, if they are in the team. */
  canChat?: SelectionRow;
}

interface ColumnItem {
  key: string;
  heading?: string;
  count?: number;
  isFirst?: boolean;
  footer?: ColumnFooter;
  row?: SelectionRow;
}

const HEADING_HEIGHT = 44;
const PERSON_HEIGHT = 56;

/**
 * A column on the page where teams are selected. It lists the invited people of an event by their answers, or the squad
 * of a team.
 */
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
  private readonly currentUser = inject(EventRightsService).currentUser;

  readonly column = input.required<SelectionColumn>();
  /** Whether to show buttons that move the marked people to this event. */
  readonly showsMoves = input(false);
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
  protected readonly hasLoadingFailed = computed(
    () => this.board.hasInvitedError() && !!this.event() && !this.event()?.eventUsersData,
  );
  protected readonly markedIds = computed(
    () => new Set(this.board.selectedInviteUsers().map(({ row }) => row.eventUser.userAccountId)),
  );
  protected readonly pendingIds = computed(() => this.board.memberIdsWithPendingChanges(this.column().id));
  private readonly listItems = computed<ColumnItem[]>(() => {
    const rows = this.rows() ?? [];
    const lists = new Map<string, SelectionRow[]>();
    for (const row of rows) {
      lists.set(row.eventStatus, [...(lists.get(row.eventStatus) ?? []), row]);
    }
    return [...lists].flatMap(([heading, list], index) => {
      const footer = heading === 'selected' && this.footerOf(list);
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
  private readonly hasScrolled = signal(false);
  protected readonly list = new VirtualList<ColumnItem>({
    rows: this.listItems,
    key: ({ key }) => key,
    estimatedHeight: ({ row }) => (row ? PERSON_HEIGHT : HEADING_HEIGHT),
    scroller: this.scroller,
    body: this.body,
    view: () => this.hasScrolled() || this.listItems(),
  });

  private previousPendingIds: ReadonlySet<number> = new Set();

  constructor() {
    effect(() => {
      for (const name of ['scroll', 'pointerdown']) {
        const heard = () => this.hasScrolled.set(true);
        this.scroller()?.nativeElement.addEventListener(name, heard, { once: true, passive: true });
      }
    });
    // Scroll to a person who was just moved to this column.
    afterRenderEffect(() => {
      const pending = this.pendingIds();
      const [moved] = [...pending].filter((id) => !this.previousPendingIds.has(id));
      this.previousPendingIds = pending;
      if (moved) {
        void this.list.scrollToRow(`${moved}`, { margin: HEADING_HEIGHT });
      }
    });
  }

  /** Only matches have a team to select. In a training, being selected means that somebody was present. */
  protected readonly moveButtons = computed((): Move[] => {
    const others: Move[] = ['addToEvent', 'makeAvailable'];
    return this.event()?.eventType === 'Fixture' ? ['selectForEvent', ...others] : others;
  });
  protected readonly answerIcons = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  protected readonly isDraft = isDraft;

  /** The buttons below the selected team. There are none while changes of the team are being saved. */
  private footerOf(team: readonly SelectionRow[]): ColumnFooter | undefined {
    if (this.pendingIds().size) return undefined;
    const me = this.currentUser().userAccountId;
    const makeLive = team.find(({ eventUser }) => isDraft(eventUser));
    const canChat = team.find(({ eventUser }) => isSelected(eventUser) && eventUser.userAccountId === me);
    return makeLive || canChat ? { makeLive, canChat } : undefined;
  }

  protected isUnder18(contact: Contact | undefined): boolean {
    return !!contact && ageGroupOf(contact) === 'under18';
  }

  /** The person's position in this event, or else their usual one. `text` also contains the shirt number. */
  protected positionOf({ position, contact }: EventUser): { value: string; text: string } {
    const { shirtNo, position: usual = '' } = contact?.address.position ?? {};
    const value = position || usual;
    return { value, text: value && [shirtNo, value].filter(Boolean).join(' · ') };
  }
}
