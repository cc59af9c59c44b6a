import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
  untracked,
} from '@angular/core';
import { Router } from '@angular/router';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { KestroCheckInsService } from '@app/check-in/data/kestro-check-ins.service';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { TeamRequirementsService } from '@app/payments/invoices/data/team-requirements.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { escapeMarkup, markup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { MoneySignComponent } from '@app/shared/components/money-sign.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { RequiredTeamProductsComponent } from '@app/shared/components/required-team-products.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { currentResponse, hasCheckIn, isSelected } from '@common/events';
import { dependantIdsOf, fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { InfiniteScrollCustomEvent, ViewDidEnter } from '@ionic/angular';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { AttendanceSummaryComponent } from '../components/attendance-summary.component';
import { InviteeRowComponent } from '../components/invitee-row.component';
import type { DraftChange } from '../data/availability-grid';
import type { DetailOption } from '../data/event-detail-options';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventMessagesService } from '../data/event-messages.service';
import { EventPickersService } from '../data/event-pickers.service';
import { EventRightsService } from '../data/event-rights.service';
import { EventSelectionService } from '../data/event-selection.service';
import { EventViewService } from '../data/event-view.service';
import { answerOrTicket, lacksTicket } from '../data/invited';
import { type InviteeRow, type SortChoice, sortInvitees } from '../data/invitee-order';
import { type MemberMark, memberMarks, memberMarksOf } from '../data/member-marks';
import { OpenEventActionsService } from '../data/open-event-actions.service';
import { PlayerRewardsService } from '../data/player-rewards.service';
import { isDraft } from '../data/teamsheet.service';
import { assignHelper, attendanceRegister } from '../events.screens';

type Section = 'squad' | 'teamsheet';
type MemberMessage = 'messageNotSelected' | 'reminder' | 'quickChat';

/** The number of rows that are drawn at first, and again when the person reaches the end. */
const BLOCK = 60;
const GROUPS = ['available', 'unknown', 'zAvailable'] as const;

/**
 * The invited people of an event with their answers, and the selected team. Managers select the team here, and others
 * can see it.
 */
@Component({
  selector: 'app-manage-event',
  imports: [
    ionic,
    ModalHeadComponent,
    MoneySignComponent,
    AttendanceSummaryComponent,
    ClubCrestComponent,
    EventCardComponent,
    InviteeRowComponent,
    MoneyPipe,
    NgTemplateOutlet,
    NotLoadedComponent,
    RequiredTeamProductsComponent,
    SafePipe,
    TranslatePipe,
  ],
  providers: [EventViewService, EventSelectionService, OpenEventActionsService, PlayerRewardsService],
  templateUrl: './manage-event.page.html',
  styleUrl: './manage-event.page.css',
})
export class ManageEventPage extends ModalScreen<void> implements ViewDidEnter {
  protected readonly view = inject(EventViewService);
  protected readonly selection = inject(EventSelectionService);
  protected readonly actions = inject(OpenEventActionsService);
  protected readonly rewards = inject(PlayerRewardsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly messages = inject(EventMessagesService);
  private readonly fees = inject(EventFeesService);
  private readonly pickers = inject(EventPickersService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly kestro = inject(KestroCheckInsService);
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly popovers = inject(PopoverController);
  private readonly sheets = inject(SheetsService);
  private readonly statusBar = inject(StatusBarService);
  private readonly teamRequirements = inject(TeamRequirementsService);
  private readonly toasts = inject(ToastService);
  private readonly router = inject(Router);
  private readonly eventRights = inject(EventRightsService);
  private readonly rights = inject(RightsService);
  protected readonly stack = inject(IonNav, { optional: true });
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly fullName = fullName;

  /** The id comes from the address, or from the page that opens this one as a modal. */
  readonly eventFixtureId = input.required<string | number>();

  private readonly invited = computed(() => {
    const rows = [...this.view.selectedTeam(), ...this.view.viewListData()];
    return this.view.isManager() ? rows.flatMap(({ eventUser }) => eventUser.contact ?? []) : [];
  });
  private readonly found = resource({
    // Answers change the rows, but not the list of invited people.
    params: shallowEqualComputed(
      () =>
        this.invited()
          .map(({ userAccountId }) => userAccountId)
          .sort()
          .join() || undefined,
    ),
    loader: () =>
      this.teamRequirements.getRequirements(
        untracked(this.view.eventContactLabels).map(({ contactLabelId }) => contactLabelId),
        untracked(this.invited),
      ),
  });
  /** The memberships that the teams require. Only managers see them. */
  protected readonly requirements = computed(() => (this.found.hasValue() ? this.found.value() : undefined));
  /** Whether the payments of at least one member are known. */
  protected readonly marksMembers = computed(() => {
    const members = [...(this.requirements()?.members.values() ?? [])];
    return members.some(({ checkedMembership }) => checkedMembership && !checkedMembership.isUnknown);
  });

  protected readonly isMatch = computed(() => this.view.event()?.eventType === 'Fixture');
  private readonly currentSection = signal<Section | undefined>(undefined);
  /** Whether the team is shown. Managers see it while they select it, and others once it is published. */
  protected readonly hasTeam = computed(
    () =>
      !!this.view.selectedTeam().length &&
      (this.view.isManager() ||
        (this.isMatch() && this.view.canSeeTeam() && !this.selection.teamSheetContainsDraft())),
  );
  /** All invited people who aren't in the team. If the team isn't shown separately, its players are included. */
  protected readonly squad = computed(() => {
    const [team, others] = [this.view.selectedTeam(), this.view.viewListData()];
    if (this.hasTeam() || !team.length) return others;
    const answers = team.map(({ availableStatus = 'unknown', ...row }) => ({
      ...row,
      eventStatus: availableStatus,
    }));
    return sortInvitees([...others, ...answers], this.view.sortBy());
  });
  protected readonly section = computed<Section>(() => {
    if (!this.hasTeam()) return 'squad';
    // People who aren't invited only see the team, but not the other names.
    return this.currentSection() ?? (this.isWithheld() ? 'teamsheet' : 'squad');
  });
  protected readonly isWithheld = computed(
    () => !!this.view.event()?.eventUsersData?.data.some(({ userAccountId }) => userAccountId < 0),
  );
  /** Whether managers are currently answering for others. */
  protected readonly showManageOptions = signal(false);
  protected readonly shownRows = linkedSignal({ source: this.section, computation: () => BLOCK });
  protected readonly groups = computed(() => {
    const left = this.squad();
    const rows = left.slice(0, this.shownRows());
    return GROUPS.map((key) => ({
      key,
      count: left.filter(({ eventStatus }) => eventStatus === key).length,
      rows: rows.filter(({ eventStatus }) => eventStatus === key),
    })).filter(({ rows: { length } }) => length);
  });
  /** Only treasurers can change what members owe. */
  private readonly mayCredit = () => this.rights.rights().canManagePayments;
  private readonly isKestroLocation = computed(() => hasCheckIn(this.view.event() ?? {}));
  /** The people who have checked in at the venue, for a match with a check-in. */
  private readonly checkIns = resource({
    params: shallowEqualComputed(() => {
      const isAsked = this.isMatch() && this.view.isManager() && this.isKestroLocation();
      return (isAsked && this.view.event()?.eventFixtureId) || undefined;
    }),
    loader: ({ params }) => this.kestro.getCheckInData('', -1, -1, params),
  });
  protected readonly kestroData = computed(() => {
    const checkIns = this.checkIns.hasValue() && this.checkIns.value();
    return checkIns ? new Set(checkIns.map(({ userAccountId }) => userAccountId)) : undefined;
  });
  private readonly asksConsent = computed(() =>
    needsHockeyConsent(this.view.currentClub(), this.view.currentUser()),
  );
  /** The marks beside the names. The legend explains only these. */
  protected readonly shownMarks = computed(() => {
    const selectedTeam = this.section() === 'teamsheet';
    const rows = selectedTeam ? this.view.selectedTeam() : this.squad();
    const found = new Set(
      rows.flatMap(({ eventUser }) =>
        memberMarksOf(eventUser, {
          selectedTeam,
          asksConsent: this.asksConsent(),
          isCheckedIn: selectedTeam && !!this.kestroData()?.has(eventUser.userAccountId),
        }),
      ),
    );
    return (Object.keys(memberMarks) as MemberMark[]).filter((mark) => found.has(mark));
  });
  protected readonly memberMarks = memberMarks;
  protected readonly isPicked = isPicked;
  protected readonly answerNow = currentResponse;
  protected readonly legend = computed(() => (this.isMatch() ? [0, 1, 2, 3] : [0, 1, 2]));
  protected readonly quickAnswers = computed<ResponseType[]>(() =>
    this.isMatch() ? ['Yes', 'No'] : ['Yes', 'Maybe', 'No'],
  );
  protected readonly answers: ResponseType[] = ['Yes', 'Maybe', 'No'];
  protected readonly answerIcons = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  /** Whether to remind the manager of the match fees, from the day before the match. */
  protected readonly needsConfirming = computed(() => {
    const { teamConfirmed = -1 } = this.view.event() ?? {};
    const isReady = this.view.selectedTeam().length > 0 && !this.selection.teamSheetContainsDraft();
    const isOn = this.isMatch() && !this.view.isCancelled();
    return isOn && isReady && teamConfirmed < 1 && this.showMatchFeePrompt();
  });
  private readonly showMatchFeePrompt = computed(() => {
    const { matchTime = -1, startDate = 0 } = this.view.event() ?? {};
    if (matchTime < 1) return startDate > 0 && startDate < this.dates.now();
    return this.dates.fromMillis(matchTime).minus({ days: 1 }).toMillis() < this.dates.now();
  });

  /**
   * Whether to offer charging the players, once the team is published. For a cancelled match, only existing payments
   * are shown.
   */
  protected readonly needsFees = computed(() => {
    const { teamConfirmed = -1, feesConfirmed = -1 } = this.view.event() ?? {};
    const isDue = !this.view.isCancelled() || feesConfirmed > 0;
    return (
      this.isMatch() && teamConfirmed > 0 && isDue && this.showMatchFeePrompt() && this.view.canCollectMoney()
    );
  });
  /** Whether the event sells places. Matches don't. */
  protected readonly hasPayments = computed(() => {
    const { spacesAvailable = -1, stripeProductIds } = this.view.event() ?? {};
    const sells = spacesAvailable > 0 || (spacesAvailable === 0 && !!stripeProductIds?.length);
    return !this.isMatch() && sells && this.view.canCollectMoney();
  });
  protected readonly payments = new Task(async () => {
    const event = this.view.event();
    if (!event) return;

    const summaries = await this.invoices.getEventInvoiceSummary(event.eventFixtureId);
    if (!summaries) return;

    const [{ owingInvoices, paidInvoices } = { owingInvoices: [], paidInvoices: [] }] = summaries;
    if (owingInvoices.length + paidInvoices.length) return this.reviewFees(event);
    void this.alerts.showMessage('events.detail.noPayments', 'events.detail.noPaymentsDetail');
  });
  protected readonly startMatchFees = new Task(async () => {
    const event = this.view.event();
    if (!event) return;
    if ((event.feesConfirmed ?? -1) > 0) return this.reviewFees(event);
    await this.fees.setUpMatchFees(event.eventFixtureId, undefined, event);
  });

  protected readonly confirming = new Task(async () => {
    const event = this.view.event();
    if (event) {
      await this.pickers.confirmTeam(event.eventFixtureId);
    }
  });

  constructor() {
    super();
    if (!this.isInModal && !this.stack) {
      this.view.pageAddress.set(this.router.url);
    }
    effect(() => {
      this.view.eventFixtureId.set(Number(this.eventFixtureId()) || 0);
    });
    const strange = effect(() => {
      const { eventFixtureId, addressBookId } = this.view.event() ?? {};
      if (!eventFixtureId || addressBookId === this.view.currentClub().addressBookId) return;
      strange.destroy();
      untracked(() => {
        void this.toasts.presentToast('events.detail.otherClub');
        setTimeout(() => void this.onCancel(), 1000);
      });
    });
  }

  async ionViewDidEnter(): Promise<void> {
    await this.statusBar.setLight();
  }

  protected segmentChanged(section: unknown): void {
    this.currentSection.set(section === 'teamsheet' ? section : 'squad');
  }

  protected showMore({ target }: InfiniteScrollCustomEvent): void {
    this.shownRows.update((count) => count + BLOCK);
    requestAnimationFrame(() => void target.complete());
  }

  /** Switches between selecting people and answering for them. */
  protected manage(): void {
    this.showManageOptions.update((isOn) => !isOn);
    if (this.showManageOptions()) {
      void this.toasts.presentToast(
        'events.detail.managingAvailability',
        'events.detail.captainsAndManagersOnly',
      );
    } else {
      void this.toasts.presentToast('events.detail.manageSelection');
    }
  }

  protected async setSortBy(): Promise<void> {
    const choices: SortChoice[] = ['statusName', 'statusResponse'];
    if (this.view.event()?.stripeProductIds?.length) {
      choices.push('statusPaid');
    }
    const chosen = await this.sheets.choose(
      'events.detail.sort.title',
      choices.map((value) => ({
        label: `events.detail.sort.${value}`,
        value,
        checked: value === this.view.sortBy(),
      })),
    );
    if (chosen) {
      this.view.sortBy.set(chosen);
    }
  }

  /** Ticks a row, or opens a menu for the person. */
  protected async openRow(row: InviteeRow): Promise<void> {
    const { eventUser } = row;
    if (this.selection.selectMode() && !isPicked(row)) {
      this.selection.toggle(row);
      return;
    }
    if (!this.view.isManager()) return this.pickers.viewContact(eventUser.userAccountId, 'eventDetail');

    const event = this.view.event();
    if (!event) return;

    const actions = this.actionsFor(row, event).map(([key, value, role]) => ({
      label: `events.detail.options.${key}`,
      value,
      role,
      disabled: !value,
    }));
    const { firstName = '', lastName = '' } = eventUser.contact ?? {};
    const action = await this.sheets.choose(`${firstName} ${lastName}`, actions);
    await action?.();
  }

  private actionsFor(row: InviteeRow, event: EventFixture) {
    /** An entry of the menu. Without a handler, it only says why something isn't possible. */
    type Action = [key: string, handler?: () => Promise<unknown>, role?: 'destructive'];
    const { selection } = this;
    const { eventUser } = row;
    const isMatch = event.eventType === 'Fixture';
    // Nobody has to pay for a cancelled event.
    const charges = this.view.canCollectMoney() && !this.view.isCancelled();
    const mayFine = isMatch || !eventUser.contact || this.eventRights.canChargeAnyAmount(eventUser.contact);
    const when = (condition: unknown, ...actions: Action[]) => (condition ? actions : []);
    return [
      ...when(!isPicked(row), [isMatch ? 'select' : 'attended', () => selection.select(row)]),
      ...when(!isPicked(row) && isMatch, ['draftSelection', () => selection.selectPlayerDraft(row)]),
      ...when(isPicked(row) && isMatch, ['editPosition', () => selection.editPosition(row)]),
      ['editEventRole', () => this.editEventRole(row)] as Action,
      ['viewAvailability', () => this.pickers.viewContact(eventUser.userAccountId, 'eventDetail')] as Action,
      ['quickChat', () => this.sendEventMessage(row, 'quickChat')] as Action,
      ...when(!isPicked(row) && !answerOrTicket(event, eventUser), [
        'remindIndividual',
        () => this.sendEventMessage(row, 'reminder'),
      ]),
      ...when(!isPicked(row) && isMatch && this.view.selectedTeam().length, [
        'messageNotSelected',
        () => this.sendEventMessage(row, 'messageNotSelected'),
      ]),
      ...when(this.view.canCollectMoney(), [
        mayFine ? 'assignFine' : 'noFine',
        mayFine ? () => this.fees.assignFine(eventUser.contact, event) : undefined,
      ]),
      ...when(eventUser.contact && this.mayCredit(), [
        'assignCreditNote',
        async () => eventUser.contact && this.fees.assignCreditNote(eventUser.contact, event),
      ]),
      ...when(isPicked(row) && isMatch && (event.teamConfirmed ?? -1) > 0 && charges, [
        'setUpMatchFee',
        () => this.fees.setUpMatchFees(event.eventFixtureId, eventUser.userAccountId, event),
      ]),
      ...when(lacksTicket(event, eventUser) && charges, [
        'assignTicket',
        () => this.assignTicket(eventUser, event),
      ]),
      ...when(isPicked(row), [
        isMatch ? 'unselect' : 'notAttended',
        () => selection.unselect(row),
        'destructive',
      ]),
      ...when(!isPicked(row), ['remove', () => selection.remove(row), 'destructive']),
    ];
  }

  private async assignTicket({ userAccountId }: EventUser, { eventFixtureId }: EventFixture): Promise<void> {
    await this.fees.openChargePage(eventFixtureId, { people: [userAccountId] });
    await this.events.checkPaymentData({ eventFixtureId }, true);
  }

  /** Opens the chat with a member, with a prepared message about the event. */
  private async sendEventMessage({ eventUser }: InviteeRow, kind: MemberMessage): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const { eventFixtureId, eventType, startDate } = event;
    const text = this.language.text(`events.detail.eventMessage.${kind}${eventType}`, {
      startDateFormatted: this.dates.toFormat(startDate, 'cccc d LLLL'),
      firstName: escapeMarkup(eventUser.contact?.firstName ?? ''),
    });
    const name = this.language.text(`event.kind.${eventType}`);
    const link = (words: string) =>
      `<a class="internalLink" data-link="calendar/events/${Number(eventFixtureId)}">${words}</a>`;
    const message = {
      messageNotSelected: `${text} ${link(`${name},`)} `,
      reminder: `RE ${link(`${name}: `)} ${text}`,
      quickChat: `RE ${link(`${name} `)} ${text}`,
    }[kind];
    await this.chatOpener.findAndOpenStandardChat(eventUser.userAccountId, true, message);
  }

  private async editEventRole({ eventUser }: InviteeRow): Promise<void> {
    const event = this.view.event();
    const role = event && (await this.pickers.editEventRoleMenu(eventUser, event));
    if (!role) return;

    const { userAccountId, eventUserId, eventFixtureId } = eventUser;
    const isCleared = role.userType === 'clearEventRole';
    const fields = isCleared ? { userType: '', player: !this.hasInvitedChild(userAccountId) } : role;
    const saved = await this.events.setEventUserType(eventFixtureId, userAccountId, {
      ...fields,
      eventUserId,
    });
    if (saved) {
      this.selection.debounceChanges();
    }
  }

  private hasInvitedChild(userAccountId: number): boolean {
    const invited = this.view.event()?.eventUsersData?.data ?? [];
    const row = this.view.summary()?.invited.find((user) => user.userAccountId === userAccountId);
    const children = row?.contact ? dependantIdsOf(row.contact, this.view.currentClub().addressBookId) : [];
    return invited.some((user) => children.includes(user.userAccountId));
  }

  protected async options(tap: Event): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const { EventDetailOptionsMenuComponent } =
      await import('../components/event-detail-options-menu.component');
    const popover = await this.popovers.create({
      component: EventDetailOptionsMenuComponent,
      componentProps: {
        isManager: this.view.isManager(),
        collects: this.view.canCollectMoney(),
        onMobile: this.isMobile,
        isAvailability: this.showManageOptions(),
        showLongTerm: this.isMatch(),
        assignAttendance: !this.isMatch(),
        isKestroLocation: this.isMatch() && this.isKestroLocation(),
        event,
      },
      event: tap,
    });
    await popover.present();
    const { data } = await popover.onDidDismiss<DetailOption>();
    const does: Partial<Record<DetailOption, () => Promise<unknown>>> = {
      addParticipants: () => this.addParticipants(),
      longTerm: () => this.longTermAvailability(),
      message: () => this.message(event),
      assignAttendance: () =>
        this.modals.open(assignHelper, { event, isAttendance: true }, { backdropDismiss: false }),
      fines: () => this.reviewFees(event),
      kestro: () => this.attendance(),
      download: () => this.download(event),
      resetInvites: () => this.resetInvites(event),
      clearAvailability: () => this.eventUtils.clearAvailability(event),
    };
    if (data) {
      await does[data]?.();
    }
  }

  /** Writes to the team if that is shown, and otherwise to the invited people. */
  private async message(event: EventFixture): Promise<void> {
    if (!(await this.view.loadInvited())) return;
    const picked = this.view.selectedTeam().map(({ eventUser }) => eventUser);
    if (this.section() === 'teamsheet' && picked.length) {
      await this.messages.sendEventBroadcastMessage(event, picked, 'selected');
    } else {
      await this.actions.messageInvited(event);
    }
  }

  private async download(event: EventFixture): Promise<void> {
    const invited = await this.view.loadInvited();
    if (invited) {
      await this.messages.inviteDataDownload(event, invited, 'invited');
    }
  }

  private async reviewFees({ eventFixtureId, contactLabelIds }: EventFixture): Promise<void> {
    await this.fees.reviewFees(eventFixtureId, contactLabelIds[0]);
  }

  protected async addParticipants(): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const excludedContacts = event.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
    const picked = await this.pickers.addParticipants({
      action: 'inviteToEvent',
      allowMultiple: true,
      excludedContacts,
    });
    const added = picked?.filter(({ userAccountId }) => !excludedContacts.includes(userAccountId));
    if (!added?.length) return;

    const inviting = () => this.pickers.addContactsOneByOne(added, event);
    await this.loader.withLoader(inviting, MINUTE_MS, { offline: true });
    this.selection.debounceChanges();
  }

  protected async attendance(): Promise<void> {
    const eventFixtureId = this.view.eventFixtureId();
    await this.modals.open(attendanceRegister, { eventFixtureId, isFixture: this.isMatch() }, sidePanel);
    // Load the check-ins again, because they are shown as marks here.
    this.kestro.forget(eventFixtureId);
    this.checkIns.reload();
  }

  /** Shows the answers of the team's members on many days, and lets managers select some of them there. */
  protected async longTermAvailability(selectMode = false): Promise<void> {
    await this.eventUtils.longTermAvailability({
      contactLabels: this.view.eventContactLabels(),
      event: this.view.event(),
      selectMode,
      callBack: this.view.isManager() ? (change) => this.applyLongTerm(change) : undefined,
      preliminarySelection: [...this.selection.checked()],
    });
  }

  /** Applies the ticks from the table. Returns false to keep the table open. */
  private async applyLongTerm({ removeFromDraft, addToDraft }: DraftChange): Promise<boolean> {
    if (removeFromDraft.length) {
      const names = removeFromDraft.map(({ contact }) => fullName(contact)).join(' & ');
      const isSure = await this.alerts.confirm(
        'events.longTerm.remove',
        this.language.text('events.longTerm.removeText', { names }),
        'events.detail.reset.continue',
      );
      if (!isSure) return false;
      for (const { eventUser } of removeFromDraft) {
        await this.selection.selectPlayerDraft({ eventStatus: 'selected', eventUser }, true);
      }
    }
    if (!addToDraft.length) return true;
    this.selection.checked.set(new Set(addToDraft.map(({ eventUser }) => eventUser.userAccountId)));
    return this.selection.confirmSelection();
  }

  private async resetInvites({ eventFixtureId, eventType, contactLabelIds }: EventFixture): Promise<void> {
    const header = this.language.text(`events.detail.reset.${eventType}`);
    const text = (key: string) => this.language.text(`events.detail.reset.${key}`);
    const ask = await this.alerts.confirm(
      header,
      markup`${text('question')}<br /><br />${text('extra')}`,
      'events.detail.reset.continue',
    );
    if (!ask) return;

    const which = await this.alerts.ask(header, `events.detail.reset.which${eventType}`, {
      this: 'events.detail.reset.this',
      all: 'events.detail.reset.all',
    });
    if (!which) return;
    await this.loader.withLoader(
      () =>
        which === 'this'
          ? this.events.resetEventUsers(eventFixtureId, [eventFixtureId])
          : this.events.resetEventUsers(eventFixtureId, undefined, [eventType], contactLabelIds),
      MINUTE_MS,
    );
  }

  protected async onCancel(): Promise<void> {
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
      return;
    }
    const before = this.router.url;
    // The event's page belongs to the same calendar.
    await this.navigation.navigateBack(before.replace(/\/details(?=(-md)?\/)/, '/open'));
    if (this.router.url === before) {
      await this.navigation.navigateBack('/app/events');
    }
  }
}

function isPicked({ eventStatus, eventUser }: InviteeRow): boolean {
  return eventStatus === 'selected' || isSelected(eventUser) || isDraft(eventUser);
}
