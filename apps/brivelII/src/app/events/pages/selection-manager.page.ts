import {
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EverybodyService } from '@app/contacts/data/everybody.service';
import { contactDetail } from '@app/member/member.screens';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { RightBarMessage } from '@app/shared/data/pane-messages';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import type { MatchFilterEntry } from '@app/shared/data/selection-changes';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import type { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import {
  type Move,
  type PositionEdit,
  SelectionColumnComponent,
} from '../components/selection-column.component';
import { ShowOnScrollHDirective } from '../components/show-on-scroll-h.directive';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventMessagesService } from '../data/event-messages.service';
import type { SelectionRow } from '../data/invitee-order';
import { MatchFilterService } from '../data/match-filter.service';
import { clubSectionsIManage } from '../data/section-calendars';
import { SectionEventsService } from '../data/section-events.service';
import { SelectionBoardService, type SelectionColumn } from '../data/selection-board.service';
import { TeamsheetService } from '../data/teamsheet.service';
import { draftEventPopover, editPosition, eventModal, saveReview } from '../events.screens';
import { MultiSelectComponent } from './multi-select.page';
import { SelectionManagerRightComponent } from './selection-manager-right.page';

/** The invited people are loaded first, and their memberships after this time. */
const BEFORE_MEMBERSHIPS = 3000;
const MEMBERSHIPS_AGAIN = 6000;

/** The position of the pane on a phone: nearly closed, half open, or almost completely open. */
export type PaneStop = 'size_small' | 'size_medium' | 'size_big';

/**
 * Selects the teams of a day side by side. People can be marked and moved between events, and all changes are saved
 * together. The pane shows the marked people.
 */
@Component({
  selector: 'app-selection-manager-page',
  imports: [ionic, DateTimePipe, SelectionColumnComponent, ShowOnScrollHDirective, TranslatePipe],
  providers: [SectionEventsService, SelectionBoardService],
  templateUrl: './selection-manager.page.html',
  styleUrl: './selection-manager.page.css',
})
export class SelectionManagerPage {
  protected readonly board = inject(SelectionBoardService);
  private readonly userActions = inject(UserActionService);
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly centre = inject(PaymentCenterService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly dates = inject(DateTimeService);
  private readonly everybody = inject(EverybodyService);
  private readonly filters = inject(MatchFilterService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly teamsheets = inject(TeamsheetService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly messages = inject(EventMessagesService);

  /** The stack of pages in the pane. */
  readonly pane = input.required<IonNav>();
  readonly isNarrow = input(false);
  readonly paneMoves = output<PaneStop>();
  readonly leaves = output();

  protected readonly clubSectionsIManage = signal<ContactLabel[]>([]);
  protected readonly currentSections = toSignal(this.centre.getCurrentClubSection());
  protected readonly sectionNames = computed(
    () =>
      this.board
        .currentSections()
        .map(({ name }) => name)
        .join(', ') || this.language.text(`selectionManager.${this.isNarrow() ? 'all' : 'wholeClub'}`),
  );
  /** Whether marked people are being moved. */
  protected readonly editSelection = this.paneMessages.isEditingSelection;
  protected readonly closed = signal<ReadonlySet<number | string>>(new Set());
  protected readonly failed = signal(false);
  protected readonly pendingCount = computed(() =>
    this.board.pendingUpdates().reduce((sum, { updates }) => sum + updates.length, 0),
  );
  private readonly strip = viewChild<ElementRef<HTMLElement>>('strip');
  private timer?: ReturnType<typeof setTimeout>;
  /** Resolves when the pane has followed the last change, so that the next one can begin. */
  private following: Promise<unknown> = Promise.resolve();

  constructor() {
    this.paneMessages.rightBarMessages.pipe(takeUntilDestroyed()).subscribe((message) => this.hear(message));
    effect(() => this.board.hidesAll.set(this.isNarrow()));
    effect(() => {
      const isClean = !this.board.pendingUpdates().length;
      this.paneMessages.selectionManagerHasNotPending = isClean;
    });
    effect(() => {
      const data = this.board.matches();
      untracked(() => this.paneMessages.selectionManagerMsg.next({ action: 'matchesLoaded', data }));
    });
    effect(() => {
      const pane = this.pane();
      untracked(() => void this.initRightMenu(pane));
    });
    effect(() => {
      const sections = this.currentSections();
      if (sections) {
        untracked(() => void this.load(sections));
      }
    });
    afterRenderEffect(() => {
      this.board.currentIndex();
      const chosen = this.strip()?.nativeElement.querySelector('[aria-current]');
      chosen?.scrollIntoView({ inline: 'center', block: 'nearest' });
    });
    void this.findSections();
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.timer);
      this.editSelection.set(false);
      this.paneMessages.selectionManagerHasNotPending = true;
    });
  }

  /** Opens the first page of the pane, and tells it which teams the filter offers. */
  private async initRightMenu(pane: IonNav): Promise<void> {
    await pane.setRoot(SelectionManagerRightComponent);
    this.paneMessages.selectionManagerMsg.next({ action: 'matchesLoaded', data: this.board.matches() });
  }

  /** Finds the sections that the person manages. Managers of single teams get those teams. */
  private async findSections(): Promise<void> {
    const managed = await this.centre.getClubSectionsIManage();
    const user = this.account.getCurrentUser();
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const sections = managed.length ? managed : clubSectionsIManage(user, labels);
    this.clubSectionsIManage.set(managed);
    if (!this.currentSections()?.length) {
      this.centre.setCurrentClubSection(this.rights().clubAdmin ? [] : sections);
    }
  }

  protected async load(sections = this.currentSections() ?? []): Promise<void> {
    this.failed.set(false);
    await this.board.showSections(sections);
    if (sections !== this.board.currentSections()) return;
    this.failed.set(!this.board.loadedRange());
    this.scheduleMemberships();
  }

  protected async showClubSectionMenu(): Promise<void> {
    if (this.refuses('section')) return;
    const [isAboutMoney, canExclude] = [false, false];
    await this.centre.clubSectionMenu(isAboutMoney, canExclude);
  }

  protected readonly extending = new Task(async (direction: 1 | -1) => {
    if (this.refuses(direction > 0 ? 'later' : 'earlier')) return;

    const answer = await this.board.loadMoreWeeks(direction);
    if (!answer) return;
    if (answer.found > 0) {
      const strip = this.strip()?.nativeElement;
      if (direction > 0) {
        strip?.scrollTo({ left: strip.clientWidth, behavior: 'smooth' });
      }
      return this.scheduleMemberships();
    }

    const date = this.dates.toFormat(answer.end, 'dd/MM/yyyy');
    const key = `selectionManager.${direction > 0 ? 'noneLater' : 'noneEarlier'}`;
    await this.toasts.presentToast(this.language.text(key, { date }));
  });

  protected async selectDay(index: number): Promise<void> {
    if (this.refuses('day') || !(await this.mayDropMoves())) return;
    const day = this.board.viewClubEventDayBuckets()?.[index];
    if (day) {
      this.board.selectDay(day.theDayTimeStamp);
    }
    this.checkSelectedInviteUsers();
  }

  /** While there are unsaved changes, the page can't show another day or section. */
  private refuses(what: 'section' | 'earlier' | 'later' | 'day'): boolean {
    if (!this.pendingCount()) return false;
    void this.toasts.presentToast(`selectionManager.refused.${what}`);
    return true;
  }

  /** Marks a person in all columns, or removes the mark. */
  protected async inviteItemClicked(row: SelectionRow, column: SelectionColumn): Promise<void> {
    if (!(await this.mayDropMoves())) return;
    this.board.toggleMark({ row, column });
    this.checkSelectedInviteUsers();
  }

  /** Asks before the pane shows somebody else, because it would forget moves that aren't confirmed. */
  private async mayDropMoves(): Promise<boolean> {
    return !this.paneMessages.hasUnconfirmedChanges() || this.alerts.confirmDiscard();
  }

  /** Shows the marked people in the pane. */
  private checkSelectedInviteUsers(): void {
    if (!this.board.selectedInviteUsers().length) {
      this.editSelection.set(false);
    }
    this.following = this.following.then(() => this.follow()).catch(console.error);
  }

  private async follow(): Promise<void> {
    const pane = this.pane();
    const selectedInviteUsers = this.board.markedInvitees();
    const [only] = selectedInviteUsers;
    const active = await pane.getActive();
    if (selectedInviteUsers.length > 1 && active?.component === MultiSelectComponent) {
      this.paneMessages.selectionManagerMsg.next({ action: 'listUpdated', selectedInviteUsers });
      return;
    }

    if (await pane.canGoBack()) {
      await pane.popToRoot({ animated: false });
    }
    if (selectedInviteUsers.length > 1) {
      await pane.push(MultiSelectComponent, { selectedInviteUsers });
    } else if (only) {
      const { contact, selections, invited } = only;
      await pane.push(await contactDetail(), {
        contactId: contact.userAccountId,
        adminView: true,
        adminSource: 'selectionManager',
        selection: { selections, invited },
      });
    }
    if (!this.editSelection()) {
      this.paneMoves.emit(only ? 'size_medium' : 'size_small');
    }
  }

  private hear(message: RightBarMessage): void {
    switch (message.action) {
      case 'startEditSelection':
        this.editSelection.set(true);
        return this.paneMoves.emit('size_small');
      case 'confirmInidividualChanges':
        this.editSelection.set(false);
        this.board.processIndividualChanges(message.contact, message.selection);
        this.paneMessages.selectionManagerMsg.next({ action: 'selectionEnd' });
        return this.checkSelectedInviteUsers();
      case 'confirmMultipleChanges':
        this.editSelection.set(false);
        for (const { contact, selection } of message.selections) {
          this.board.processIndividualChanges(contact, selection);
        }
        this.clearSelection();
        this.paneMessages.selectionManagerMsg.next({ action: 'selectionEnd' });
        return this.checkSelectedInviteUsers();
      case 'clearSelection':
        return this.clearSelection();
      case 'unselect': {
        const { userAccountId } = message.inviteUser.contact;
        this.board.selectedInviteUsers.update((marked) =>
          marked.filter(({ row }) => row.eventUser.userAccountId !== userAccountId),
        );
        return this.checkSelectedInviteUsers();
      }
      case 'applyFilter':
        return this.applyFilter(message.data);
    }
  }

  private clearSelection(): void {
    this.board.selectedInviteUsers.set([]);
    this.editSelection.set(false);
  }

  protected stopEditing(): void {
    this.editSelection.set(false);
    this.paneMessages.selectionManagerMsg.next({ action: 'selectionEnd' });
  }

  /** Tells the page in the pane where to move the marked people. */
  protected move(action: Move, { event }: SelectionColumn): void {
    if (!event) return;

    const marked = this.board.selectedInviteUsers();
    const [only] = marked.length === 1 ? marked : [];
    const inviteUser = event.eventUsersData?.data.find(
      ({ userAccountId }) => userAccountId === only?.row.eventUser.userAccountId,
    );
    this.paneMessages.selectionManagerMsg.next({ action, event, inviteUser });
    this.paneMoves.emit('size_medium');
  }

  protected async chooseMatches(tap: Event): Promise<void> {
    const data = await this.filters.chooseVisibleMatches(this.board.matches(), tap);
    if (data) {
      this.applyFilter(data);
    }
  }

  private applyFilter(data: MatchFilterEntry[]): void {
    this.board.applyFilter(data);
    this.paneMoves.emit('size_small');
  }

  protected toggleOpen({ id }: SelectionColumn): void {
    this.closed.update((before) => {
      const closed = new Set(before);
      if (!closed.delete(id)) {
        closed.add(id);
      }
      return closed;
    });
  }

  protected async openEvent({ event }: SelectionColumn): Promise<void> {
    if (!event) return;
    const { eventFixtureId } = event;
    const match = await eventModal();
    // Open the pane first, so that it doesn't open again if the person goes back at once.
    this.paneMoves.emit('size_big');
    await this.pane().push(match, { eventFixtureId, selectionManager: true });
  }

  protected async editPosition({ tap, row, currentValue }: PositionEdit, column: SelectionColumn) {
    const { contact } = row.eventUser;
    const { event, readOnly } = column;
    if (readOnly || !event || !contact) {
      return this.toasts.presentToast('selectionManager.cantEdit');
    }

    const newPosition = (await this.modals.open(editPosition, { currentValue }, { openedBy: tap }))?.trim();
    if (!newPosition) return;

    const now = Date.now();
    const update = {
      userAccountId: contact.userAccountId,
      eventFixtureId: event.eventFixtureId,
      newPosition,
      ...({ action: 'positionChange', actionCategory: 'eventUser' } as const),
      // A little earlier, so that it comes before a move at the same moment.
      timeStamp: now - 1,
      eventTitle: `${column.contactLabel?.name ?? ''} ${event.title}`,
    };
    const change = { event, inviteUser: row.eventUser, updateId: now, update };
    this.board.processIndividualChanges(contact, { positionChange: [change] });
  }

  protected async setLive({ event, id }: SelectionColumn): Promise<void> {
    if (!event) return;

    // People whose name isn't loaded yet are missing in the column, and would stay in the draft.
    await this.everybody.loadAllMembers();
    const team = this.teamOf(id);
    const how = await this.teamsheets.askToSetLive(event, team);
    if (!how) return;

    const work = () => this.teamsheets.setTeamsheetList(how === 'notify', team, event);
    await this.loader.withLoader(work);
    this.clearSelection();
    this.checkSelectedInviteUsers();
    await this.board.loadInvited();
  }

  protected async draftPopover(tap: Event, { event }: SelectionColumn): Promise<void> {
    if (!event) return;

    const alreadyDraft = !!event.publishOptions?.draftEvent;
    const choice = await this.modals.open(draftEventPopover, { alreadyDraft }, { openedBy: tap });
    if (!choice) return;

    const question = `selectionManager.draft.${choice.makeDraft ? 'make' : 'undo'}`;
    if (!(await this.alerts.confirm('selectionManager.draft.confirm', question, 'events.detail.yes'))) return;
    await this.loader.withLoader(() => this.teamsheets.setDraft(event, choice.makeDraft));
  }

  protected async matchDayChat({ event, id }: SelectionColumn): Promise<void> {
    if (!event) return;
    await this.everybody.loadAllMembers();
    await this.messages.matchDayChat(this.teamOf(id), event);
  }

  /** Shows the unsaved changes, to save or to discard them. */
  protected async saveReview(): Promise<void> {
    this.userActions.record('hasUsedSelectionManager');
    const pendingUpdates = this.board.pendingUpdates();
    const { result, left } = (await this.modals.open(saveReview, { pendingUpdates })) ?? {};
    // Some changes may have been saved before the person cancelled.
    this.board.pendingUpdates.set(result ? [] : (left ?? pendingUpdates));
    if (!result) return;

    this.clearSelection();
    if (result === 'exit') {
      this.paneMessages.selectionManagerHasNotPending = true;
      this.leaves.emit();
    } else {
      this.checkSelectedInviteUsers();
      await this.board.loadInvited();
    }
  }

  private teamOf(id: number | string) {
    const column = this.board.currentDay()?.daysEvents.find((one) => one.id === id);
    const rows = (column && this.board.rowsOf(column)) ?? [];
    return rows.filter(({ eventStatus }) => eventStatus === 'selected').map(({ eventUser }) => eventUser);
  }

  private scheduleMemberships(after = BEFORE_MEMBERSHIPS, isLast = false): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(async () => {
      if (await this.board.checkMemberships()) {
        void this.toasts.presentAtBottom('selectionManager.membershipsLoaded');
      } else if (!isLast) {
        this.scheduleMemberships(MEMBERSHIPS_AGAIN, true);
      }
    }, after);
  }
}
