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
  /** Whether there are players who are only selected in the draft. */
  canMakeLive: boolean;
  /** Whether the signed-in person is in the team. */
  canChat: boolean;
}

/** A row of the column: a heading with the number of people below it, a person, or the buttons below the team. */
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
    const teamName = event ? contactLabel?.name : undefined;
    return [teamName, title].filter(Boolean).join(' ');
  });
  /** For example "Start 14:00 · meet 13:15 · Home". */
  protected readonly details = computed(() => {
    const event = this.event();
    if (!event) return this.language.text('selectionManager.noEvent');

    const { homeFixture, meetTime, matchTime, eventType } = event;
    const details = [
      matchTime > 0
        ? this.timeText('selectionManager.start', matchTime)
        : this.language.text('event.timeTBC'),
    ];
    if (meetTime > 0) {
      details.push(this.timeText('selectionManager.meet', meetTime));
    }
    if (eventType === 'Fixture' && homeFixture !== 'Unknown') {
      details.push(this.language.text(`event.${homeFixture}`));
    }
    return details.filter(Boolean).join(' · ');
  });

  private timeText(textKey: string, time: number): string {
    return this.language.text(textKey, { time: this.dates.toFormat(time, 'HH:mm') });
  }
  protected readonly rows = computed(() => this.board.rowsOf(this.column()));
  protected readonly hasLoadingFailed = computed(() => {
    const event = this.event();
    const lacksInvitedPeople = !!event && !event.eventUsersData;
    return lacksInvitedPeople && this.board.hasInvitedError();
  });
  protected readonly markedIds = computed(
    () => new Set(this.board.selectedInviteUsers().map(({ row }) => row.eventUser.userAccountId)),
  );
  protected readonly pendingIds = computed(() => this.board.memberIdsWithPendingChanges(this.column().id));
  private readonly listItems = computed<ColumnItem[]>(() => {
    const rowsByStatus = new Map<string, SelectionRow[]>();
    for (const row of this.rows() ?? []) {
      const otherRows = rowsByStatus.get(row.eventStatus) ?? [];
      rowsByStatus.set(row.eventStatus, [...otherRows, row]);
    }
    return [...rowsByStatus].flatMap(([status, rows], index) => this.createItems(status, rows, index === 0));
  });

  /** The heading for a status, such as "selected", and the people below it. */
  private createItems(status: string, rows: SelectionRow[], isFirst: boolean): ColumnItem[] {
    const heading = { key: status, heading: status, count: rows.length, isFirst };
    const people = rows.map((row) => ({ key: `${row.eventUser.userAccountId}`, row }));
    const footer = status === 'selected' ? this.footerOf(rows) : undefined;
    return footer ? [heading, ...people, { key: 'footer', footer }] : [heading, ...people];
  }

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
      const scroller = this.scroller()?.nativeElement;
      const rememberScrolling = () => this.hasScrolled.set(true);
      scroller?.addEventListener('scroll', rememberScrolling, { once: true, passive: true });
      scroller?.addEventListener('pointerdown', rememberScrolling, { once: true, passive: true });
    });
    afterRenderEffect(() => this.scrollToMovedPerson());
  }

  private scrollToMovedPerson(): void {
    const pendingIds = this.pendingIds();
    const movedPersonId = [...pendingIds].find((id) => !this.previousPendingIds.has(id));
    this.previousPendingIds = pendingIds;
    if (movedPersonId) {
      void this.list.scrollToRow(`${movedPersonId}`, { margin: HEADING_HEIGHT });
    }
  }

  /** Only matches have a team to select. In a training, being selected means that somebody was present. */
  protected readonly moveButtons = computed((): Move[] => {
    const isMatch = this.event()?.eventType === 'Fixture';
    return isMatch ? ['selectForEvent', 'addToEvent', 'makeAvailable'] : ['addToEvent', 'makeAvailable'];
  });
  protected readonly answerIcons = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  protected readonly isDraft = isDraft;

  /** The buttons below the selected team. There are none while changes of the team are being saved. */
  private footerOf(team: readonly SelectionRow[]): ColumnFooter | undefined {
    const hasUnsavedChanges = this.pendingIds().size > 0;
    if (hasUnsavedChanges) return undefined;

    const me = this.currentUser().userAccountId;
    const canMakeLive = team.some(({ eventUser }) => isDraft(eventUser));
    const canChat = team.some(({ eventUser }) => isSelected(eventUser) && eventUser.userAccountId === me);
    return canMakeLive || canChat ? { canMakeLive, canChat } : undefined;
  }

  protected isUnder18(contact: Contact | undefined): boolean {
    return !!contact && ageGroupOf(contact) === 'under18';
  }

  /** The person's position in this event, or else their usual one. `text` also contains the shirt number. */
  protected positionOf({ position, contact }: EventUser): { value: string; text: string } {
    const { shirtNo, position: usualPosition = '' } = contact?.address.position ?? {};
    const value = position || usualPosition;
    const text = value ? [shirtNo, value].filter(Boolean).join(' · ') : '';
    return { value, text };
  }
}
