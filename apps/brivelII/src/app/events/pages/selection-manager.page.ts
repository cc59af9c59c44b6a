/*
 * Connects the selection board with the pane beside it. Taps on the board mark people, and the
 * pane then shows one person, a list of several, or its guide. The two sides talk through
 * PaneMessagesService: the page sends matches, targets and the end of a selection, and the pane
 * answers with confirmed moves, removed marks and filters. Confirmed changes go to the board and
 * wait there as pending updates until the review saves or discards them. Until then, another day,
 * section or range of weeks is refused.
 */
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
import type { MatchFilterEntry, SelectedInvitee, SelectionUpdate } from '@app/shared/data/selection-changes';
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
const MEMBERSHIPS_DELAY_MS = 3000;
/**
 * Used for a single second attempt, which starts 6000 ms after the first has ended without
 * success.
 */
const MEMBERSHIPS_RETRY_MS = 6000;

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
  private readonly paymentCenter = inject(PaymentCenterService);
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
  private readonly messages = inject(EventMessagesService);

  /** The stack of pages in the pane. */
  readonly pane = input.required<IonNav>();
  readonly isNarrow = input(false);
  readonly paneMoves = output<PaneStop>();
  readonly leaves = output();

  protected readonly clubSectionsIManage = signal<ContactLabel[]>([]);
  protected readonly currentSections = toSignal(this.paymentCenter.getCurrentClubSection());
  /**
   * Two sections give their names separated by a comma. No sections means no restriction, and the
   * empty text then falls back to the wording for all.
   */
  protected readonly sectionNames = computed(() => {
    const sections = this.board.currentSections();
    const allSections = this.isNarrow() ? 'selectionManager.all' : 'selectionManager.wholeClub';
    return sections.map(({ name }) => name).join(', ') || this.language.text(allSections);
  });
  /** Whether marked people are being moved. */
  protected readonly editSelection = this.paneMessages.isEditingSelection;
  /**
   * Holds the closed columns rather than the open ones, so a column that appears for the first
   * time is open.
   */
  protected readonly closedColumnIds = signal<ReadonlySet<number | string>>(new Set());
  protected readonly hasLoadFailed = signal(false);
  /**
   * Counts single updates and not entries: one entry with 2 updates and another with 3 give 5.
   */
  protected readonly pendingCount = computed(() =>
    this.board.pendingUpdates().reduce((sum, { updates }) => sum + updates.length, 0),
  );
  private readonly dayStrip = viewChild<ElementRef<HTMLElement>>('strip');
  private membershipsTimer?: ReturnType<typeof setTimeout>;
  /** Resolves when the pane shows the people who were marked last. The next update of the pane waits for this. */
  private paneUpdate: Promise<unknown> = Promise.resolve();

  constructor() {
    this.paneMessages.rightBarMessages
      .pipe(takeUntilDestroyed())
      .subscribe((message) => this.handlePaneMessage(message));
    effect(() => this.board.hidesAll.set(this.isNarrow()));
    // Copies the state into the shared service, where the host reads it when somebody wants to
    // leave the page.
    effect(() => {
      const hasNoChanges = !this.board.pendingUpdates().length;
      this.paneMessages.selectionManagerHasNotPending = hasNoChanges;
    });
    // Reads the matches outside untracked, so that a change sends them again. Subscribers run
    // inside next(), and without untracked the signals they read would become dependencies of this
    // effect.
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
      // The signal is undefined until the first sections arrive. An empty array passes this check
      // and loads the whole club.
      if (sections) {
        untracked(() => void this.loadSections(sections));
      }
    });
    // Runs after rendering, because aria-current has to be on the new day before the query can
    // find it.
    afterRenderEffect(() => {
      // Reading this signal makes the row of days scroll when another day is chosen.
      this.board.currentIndex();
      const chosenDay = this.dayStrip()?.nativeElement.querySelector('[aria-current]');
      chosenDay?.scrollIntoView({ inline: 'center', block: 'nearest' });
    });
    void this.findSections();
    // The pane service isn't provided by this component, so its state can outlast the page.
    // Without these resets, a closed page could still report unsaved changes or a move in
    // progress.
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.membershipsTimer);
      this.editSelection.set(false);
      this.paneMessages.selectionManagerHasNotPending = true;
    });
  }

  /** Opens the first page of the pane, and tells it which teams the filter offers. */
  private async initRightMenu(pane: IonNav): Promise<void> {
    // The effect may have sent the matches before this page existed. They are sent again once
    // setRoot has finished and the page can listen.
    await pane.setRoot(SelectionManagerRightComponent);
    this.paneMessages.selectionManagerMsg.next({ action: 'matchesLoaded', data: this.board.matches() });
  }

  /** Finds the sections that the person manages. Managers of single teams get those teams. */
  private async findSections(): Promise<void> {
    const managedSections = await this.paymentCenter.getClubSectionsIManage();
    const user = this.account.getCurrentUser();
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    this.clubSectionsIManage.set(managedSections);
    // Checked after the waiting, so that sections which were chosen in the meantime aren't
    // overwritten.
    if (this.currentSections()?.length) return;

    // A club admin starts with an empty list, which stands for the whole club. For others, managed
    // sections come first, and single teams are used only if there are none.
    if (this.rights().clubAdmin) {
      const wholeClub: ContactLabel[] = [];
      this.paymentCenter.setCurrentClubSection(wholeClub);
    } else {
      const managedTeams = clubSectionsIManage(user, labels);
      this.paymentCenter.setCurrentClubSection(managedSections.length ? managedSections : managedTeams);
    }
  }

  /**
   * Without an argument, this loads the current sections again, and an earlier failure is cleared
   * first.
   */
  protected async loadSections(sections = this.currentSections() ?? []): Promise<void> {
    this.hasLoadFailed.set(false);
    await this.board.showSections(sections);
    // Compares the arrays by identity. If other sections have replaced these during the wait, this
    // older call must not set the error or start the timer for them.
    const isStillOpen = sections === this.board.currentSections();
    if (!isStillOpen) return;

    // The board has no loaded range after a failure, while a range without events is a normal
    // result.
    this.hasLoadFailed.set(!this.board.loadedRange());
    this.scheduleMemberships();
  }

  protected async showClubSectionMenu(): Promise<void> {
    if (this.refuseIfUnsaved('section')) return;

    await this.paymentCenter.clubSectionMenu({ canExclude: false });
  }

  protected readonly loadMoreDays = new Task(async (direction: 1 | -1) => {
    const isLater = direction > 0;
    if (this.refuseIfUnsaved(isLater ? 'later' : 'earlier')) return;

    const result = await this.board.loadMoreWeeks(direction);
    // Without a result there is nothing to report, so neither the message nor the timer follows.
    if (!result) return;

    const hasFoundEvents = result.found > 0;
    // Names the end of the searched range, so that the person knows how far the search went
    // without finding events.
    if (!hasFoundEvents) {
      const date = this.dates.toFormat(result.end, 'dd/MM/yyyy');
      const textKey = isLater ? 'selectionManager.noneLater' : 'selectionManager.noneEarlier';
      await this.toasts.presentToast(this.language.text(textKey, { date }));
      return;
    }
    if (isLater) {
      const dayStrip = this.dayStrip()?.nativeElement;
      // The target is a fixed position and not a step: a strip 360 pixels wide scrolls to 360,
      // wherever it was before.
      dayStrip?.scrollTo({ left: dayStrip.clientWidth, behavior: 'smooth' });
    }
    this.scheduleMemberships();
  });

  protected async selectDay(index: number): Promise<void> {
    // Pending updates refuse the change outright, while moves that aren't confirmed yet can be
    // given up after a question. The refusal comes first, so nobody is asked about a change that
    // can't happen.
    if (this.refuseIfUnsaved('day')) return;
    const canDropMoves = await this.confirmDroppingMoves();
    if (!canDropMoves) return;

    const day = this.board.viewClubEventDayBuckets()?.[index];
    if (day) {
      this.board.selectDay(day.theDayTimeStamp);
    }
    // The marks may differ after the change of day, so the pane is brought into line with them.
    this.checkSelectedInviteUsers();
  }

  /**
   * Shows a message and returns true if there are unsaved changes. They belong to the current day and section, so the
   * page can't show others.
   */
  private refuseIfUnsaved(request: 'section' | 'earlier' | 'later' | 'day'): boolean {
    const hasUnsavedChanges = this.pendingCount() > 0;
    if (hasUnsavedChanges) {
      // The toast isn't awaited, so callers get their answer at once. For 'day', the text key is
      // selectionManager.refused.day.
      void this.toasts.presentToast(`selectionManager.refused.${request}`);
    }
    return hasUnsavedChanges;
  }

  /** Marks a person in all columns, or removes the mark. */
  protected async inviteItemClicked(row: SelectionRow, column: SelectionColumn): Promise<void> {
    // The question has to come before the mark changes. If the person declines, board and pane
    // both stay as they are.
    const canDropMoves = await this.confirmDroppingMoves();
    if (!canDropMoves) return;

    this.board.toggleMark({ row, column });
    this.checkSelectedInviteUsers();
  }

  /** Asks before the pane shows somebody else, because it would forget moves that aren't confirmed. */
  private async confirmDroppingMoves(): Promise<boolean> {
    const hasUnconfirmedMoves = this.paneMessages.hasUnconfirmedChanges();
    return hasUnconfirmedMoves ? this.alerts.confirmDiscard() : true;
  }

  /** Shows the marked people in the pane. */
  private checkSelectedInviteUsers(): void {
    const isAnybodyMarked = this.board.selectedInviteUsers().length > 0;
    // With nobody marked there is nobody to move, so the moving mode ends too.
    if (!isAnybodyMarked) {
      this.editSelection.set(false);
    }
    // Chains the updates, because two at once would mix their steps on the pane's stack. Each
    // reads the marks when it starts, so quick taps end with the latest state. The catch keeps the
    // chain going, since one rejected promise would otherwise block the updates after it.
    this.paneUpdate = this.paneUpdate.then(() => this.updatePane()).catch(console.error);
  }

  /** Shows the one marked person, the list of several marked people, or the pane's first page. */
  private async updatePane(): Promise<void> {
    const pane = this.pane();
    const markedPeople = this.board.markedInvitees();
    const [firstPerson] = markedPeople;
    const hasSeveral = markedPeople.length > 1;
    const activePage = await pane.getActive();
    // If the list is already open, it gets the new people by message. This keeps the page and
    // doesn't move the sheet.
    if (hasSeveral && activePage?.component === MultiSelectComponent) {
      this.paneMessages.selectionManagerMsg.next({
        action: 'listUpdated',
        selectedInviteUsers: markedPeople,
      });
      return;
    }

    // Goes back to the guide first, so that pages of earlier people don't pile up. If nobody is
    // marked, the guide is what remains.
    if (await pane.canGoBack()) {
      await pane.popToRoot({ animated: false });
    }
    if (hasSeveral) {
      await pane.push(MultiSelectComponent, { selectedInviteUsers: markedPeople });
    } else if (firstPerson) {
      await this.showMember(pane, firstPerson);
    }
    // While people are being moved, the sheet stays where it is, so that it doesn't cover the
    // columns to choose from. Otherwise it opens halfway for marked people and closes when there
    // are none.
    if (!this.editSelection()) {
      this.paneMoves.emit(firstPerson ? 'size_medium' : 'size_small');
    }
  }

  private async showMember(pane: IonNav, { contact, selections, invited }: SelectedInvitee): Promise<void> {
    await pane.push(await contactDetail(), {
      contactId: contact.userAccountId,
      adminView: true,
      adminSource: 'selectionManager',
      selection: { selections, invited },
    });
  }

  /**
   * Handles what the pane reports. After one person's changes are confirmed, the mark stays and
   * the pane shows that person again. After changes for several people, the marks are removed, so
   * the pane returns to its guide.
   */
  private handlePaneMessage(message: RightBarMessage): void {
    switch (message.action) {
      case 'startEditSelection':
        this.editSelection.set(true);
        this.paneMoves.emit('size_small');
        break;
      case 'confirmInidividualChanges':
        this.editSelection.set(false);
        this.board.processIndividualChanges(message.contact, message.selection);
        this.endSelection();
        break;
      case 'confirmMultipleChanges':
        this.editSelection.set(false);
        for (const { contact, selection } of message.selections) {
          this.board.processIndividualChanges(contact, selection);
        }
        // The marks must be gone before endSelection, because that is where the update of the pane
        // begins.
        this.clearSelection();
        this.endSelection();
        break;
      case 'clearSelection':
        this.clearSelection();
        break;
      case 'unselect':
        this.unmark(message.inviteUser.contact.userAccountId);
        break;
      case 'applyFilter':
        this.applyFilter(message.data);
        break;
    }
  }

  private endSelection(): void {
    this.paneMessages.selectionManagerMsg.next({ action: 'selectionEnd' });
    this.checkSelectedInviteUsers();
  }

  private unmark(userAccountId: number): void {
    // Compares by account and not by row, so the person loses the mark whichever column it was set
    // in.
    this.board.selectedInviteUsers.update((markedPeople) =>
      markedPeople.filter(({ row }) => row.eventUser.userAccountId !== userAccountId),
    );
    this.checkSelectedInviteUsers();
  }

  private clearSelection(): void {
    this.board.selectedInviteUsers.set([]);
    this.editSelection.set(false);
  }

  protected stopEditing(): void {
    // Ends the moving mode but keeps the marks, so the same people can be moved again.
    this.editSelection.set(false);
    this.paneMessages.selectionManagerMsg.next({ action: 'selectionEnd' });
  }

  /** Tells the page in the pane where to move the marked people. */
  protected chooseTarget(action: Move, { event }: SelectionColumn): void {
    // A column without an event can't take anybody, so the tap is ignored.
    if (!event) return;

    const markedPeople = this.board.selectedInviteUsers();
    // With exactly one marked person, their entry in the target event is sent along. It's
    // undefined if they aren't among that event's people.
    const onlyPerson = markedPeople.length === 1 ? markedPeople[0] : undefined;
    const onlyPersonId = onlyPerson?.row.eventUser.userAccountId;
    const inviteUser = event.eventUsersData?.data.find(({ userAccountId }) => userAccountId === onlyPersonId);
    this.paneMessages.selectionManagerMsg.next({ action, event, inviteUser });
    this.paneMoves.emit('size_medium');
  }

  protected async chooseMatches(tap: Event): Promise<void> {
    // Opens the same choice as the filter in the pane, and both ways end in applyFilter.
    const chosenEntries = await this.filters.chooseVisibleMatches(this.board.matches(), tap);
    if (chosenEntries) {
      this.applyFilter(chosenEntries);
    }
  }

  private applyFilter(entries: MatchFilterEntry[]): void {
    this.board.applyFilter(entries);
    this.paneMoves.emit('size_small');
  }

  protected toggleOpen({ id }: SelectionColumn): void {
    // Works on a copy, because a signal compares by reference and wouldn't report a change inside
    // the same set.
    const closedColumnIds = new Set(this.closedColumnIds());
    if (closedColumnIds.has(id)) {
      closedColumnIds.delete(id);
    } else {
      closedColumnIds.add(id);
    }
    this.closedColumnIds.set(closedColumnIds);
  }

  protected async openEvent({ event }: SelectionColumn): Promise<void> {
    if (!event) return;

    const { eventFixtureId } = event;
    const eventPage = await eventModal();
    // Open the pane first, so that it doesn't open again if the person goes back at once.
    this.paneMoves.emit('size_big');
    await this.pane().push(eventPage, { eventFixtureId, selectionManager: true });
  }

  protected async editPosition({ tap, row, currentValue }: PositionEdit, column: SelectionColumn) {
    const { contact } = row.eventUser;
    const { event, readOnly } = column;
    // All three conditions are needed: the column must be editable, and both the event and the
    // contact supply ids for the update.
    if (readOnly || !event || !contact) {
      return this.toasts.presentToast('selectionManager.cantEdit');
    }

    const typedPosition = await this.modals.open(editPosition, { currentValue }, { openedBy: tap });
    const newPosition = typedPosition?.trim();
    // Covers a cancelled dialog as well as a text of spaces. An existing position therefore can't
    // be emptied here.
    if (!newPosition) return;

    // One reading of the clock serves both values: if it is 1000, updateId is 1000 and timeStamp
    // is 999.
    const now = Date.now();
    const update: SelectionUpdate = {
      userAccountId: contact.userAccountId,
      eventFixtureId: event.eventFixtureId,
      newPosition,
      action: 'positionChange',
      actionCategory: 'eventUser',
      // The time is a little earlier, so that this change is saved before a move at the same moment.
      timeStamp: now - 1,
      eventTitle: `${column.contactLabel?.name ?? ''} ${event.title}`,
    };
    const change = { event, inviteUser: row.eventUser, updateId: now, update };
    // Takes the same way into the board as a move that was confirmed in the pane.
    this.board.processIndividualChanges(contact, { positionChange: [change] });
  }

  protected async setLive({ event, id }: SelectionColumn): Promise<void> {
    if (!event) return;

    // Load all members first. People without a name are missing in the column, and would stay in the draft.
    await this.everybody.loadAllMembers();
    const players = this.selectedPlayers(id);
    const answer = await this.teamsheets.askToSetLive(event, players);
    // No answer cancels the step. Any answer other than 'notify' continues without a notification
    // to the players.
    if (!answer) return;

    const notifiesPlayers = answer === 'notify';
    await this.loader.withLoader(() => this.teamsheets.setTeamsheetList(notifiesPlayers, players, event));
    // The marks belong to rows from before the change, so they are removed and the pane is updated
    // before the invited people are loaded again.
    this.clearSelection();
    this.checkSelectedInviteUsers();
    await this.board.loadInvited();
  }

  protected async draftPopover(tap: Event, { event }: SelectionColumn): Promise<void> {
    if (!event) return;

    // Missing publish options count as not a draft, so the popover gets a plain true or false.
    const alreadyDraft = !!event.publishOptions?.draftEvent;
    const choice = await this.modals.open(draftEventPopover, { alreadyDraft }, { openedBy: tap });
    if (!choice) return;

    const { makeDraft } = choice;
    const question = makeDraft ? 'selectionManager.draft.make' : 'selectionManager.draft.undo';
    const isSure = await this.alerts.confirm('selectionManager.draft.confirm', question, 'events.detail.yes');
    if (isSure) {
      await this.loader.withLoader(() => this.teamsheets.setHidden(event, makeDraft));
    }
  }

  protected async matchDayChat({ event, id }: SelectionColumn): Promise<void> {
    if (!event) return;
    // As in setLive, the members have to be loaded before the players are read from the column, or
    // some could be missing from the chat.
    await this.everybody.loadAllMembers();
    await this.messages.matchDayChat(this.selectedPlayers(id), event);
  }

  /** Shows the unsaved changes, to save or to discard them. */
  protected async saveReview(): Promise<void> {
    this.userActions.record('hasUsedSelectionManager');
    const pendingUpdates = this.board.pendingUpdates();
    const review = await this.modals.open(saveReview, { pendingUpdates });
    // A closed dialog may report what is left to save. Without such a report, the list from before
    // the dialog is kept, so no change is lost.
    if (!review?.result) {
      // Some changes may have been saved before the person cancelled.
      this.board.pendingUpdates.set(review?.left ?? pendingUpdates);
      return;
    }

    this.board.pendingUpdates.set([]);
    this.clearSelection();
    if (review.result === 'exit') {
      // The effect that copies this state runs later. The flag is set here directly, because a
      // check made as soon as leaves emits would otherwise still find unsaved changes.
      this.paneMessages.selectionManagerHasNotPending = true;
      this.leaves.emit();
    } else {
      // The person stays on the page, so the pane drops the removed marks and the columns load the
      // saved state.
      this.checkSelectedInviteUsers();
      await this.board.loadInvited();
    }
  }

  private selectedPlayers(columnId: number | string) {
    // Looks only at the current day. An id that isn't found there gives an empty list instead of
    // an error.
    const column = this.board.currentDay()?.daysEvents.find(({ id }) => id === columnId);
    const rows = (column && this.board.rowsOf(column)) ?? [];
    const selectedRows = rows.filter(({ eventStatus }) => eventStatus === 'selected');
    return selectedRows.map(({ eventUser }) => eventUser);
  }

  private scheduleMemberships(delay = MEMBERSHIPS_DELAY_MS, isLastAttempt = false): void {
    // There is one timer for the page, so a newer load replaces the waiting attempt instead of
    // adding a second one.
    clearTimeout(this.membershipsTimer);
    this.membershipsTimer = setTimeout(() => void this.loadMemberships(isLastAttempt), delay);
  }

  private async loadMemberships(isLastAttempt: boolean): Promise<void> {
    const areLoaded = await this.board.checkMemberships();
    if (areLoaded) {
      void this.toasts.presentAtBottom('selectionManager.membershipsLoaded');
    } else if (!isLastAttempt) {
      this.scheduleMemberships(MEMBERSHIPS_RETRY_MS, true);
    }
  }
}
