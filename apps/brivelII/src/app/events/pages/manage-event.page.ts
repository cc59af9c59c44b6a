/*
 * Turns one event id into the lists, marks and prompts of an event screen, and passes the actions
 * taken there on to services. The id goes into the view service, whose signals for the event, the
 * team and the other invitees feed the computed values here, so these follow a change without
 * being set by hand. Two resources add membership requirements and check-ins for managers, and
 * stay idle while their params are undefined. Effects in the constructor pass on the id, look up
 * selections for other teams, and leave an event that belongs to another club. Menu choices go
 * through options(), which reads the event once and hands it to the chosen action.
 */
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
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { TeamRequirementsService } from '@app/payments/invoices/data/team-requirements.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { MoneySignComponent } from '@app/shared/components/money-sign.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { RequiredTeamProductsComponent } from '@app/shared/components/required-team-products.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { currentResponse, hasCheckIn } from '@common/events';
import { fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { EventFixture, ResponseType } from '@common/wire/events';
import type { InfiniteScrollCustomEvent, ViewDidEnter } from '@ionic/angular';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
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
import { EventSelectionService } from '../data/event-selection.service';
import { EventViewService } from '../data/event-view.service';
import { type InviteeRow, type SortChoice, sortInvitees } from '../data/invitee-order';
import { KestroCheckInsService } from '../data/kestro-check-ins.service';
import { type MemberMark, memberMarks, memberMarksOf } from '../data/member-marks';
import { isInTeam, MemberMenuService } from '../data/member-menu.service';
import { OpenEventActionsService } from '../data/open-event-actions.service';
import { PlayerRewardsService } from '../data/player-rewards.service';
import { assignHelper, attendanceRegister, eventDetailOptionsMenu } from '../events.screens';

type Section = 'squad' | 'teamsheet';

/** The number of rows that are drawn at first, and again when the person reaches the end. */
const ROWS_PER_BLOCK = 60;
/**
 * The order here is the order of groups(). A row whose eventStatus isn't in this list falls into
 * no group, so squad() has to give each player of the team one of these values before adding them.
 */
const ANSWER_GROUPS = ['available', 'unknown', 'zAvailable'] as const;
const LEAVE_DELAY_MS = 1000;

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
    TranslatePipe,
  ],
  providers: [
    MemberMenuService,
    EventViewService,
    EventSelectionService,
    OpenEventActionsService,
    PlayerRewardsService,
  ],
  templateUrl: './manage-event.page.html',
  styleUrl: './manage-event.page.css',
})
export class ManageEventPage extends ModalScreen<void> implements ViewDidEnter {
  /**
   * The first five services are in the component's own providers, so every open page has its own
   * instances. Ticks and the loaded event therefore aren't shared with another page, and end with
   * this one.
   */
  private readonly memberMenu = inject(MemberMenuService);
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
  private readonly kestro = inject(KestroCheckInsService);
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly sheets = inject(SheetsService);
  private readonly statusBar = inject(StatusBarService);
  private readonly teamRequirements = inject(TeamRequirementsService);
  private readonly toasts = inject(ToastService);
  private readonly router = inject(Router);
  /**
   * Null unless the page is inside an ion-nav. The constructor and onCancel() use this to tell a
   * nested page from one that was reached by its URL.
   */
  protected readonly stack = inject(IonNav, { optional: true });
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly fullName = fullName;

  /** The id comes from the page's URL, or from the page that opens this one as a modal. */
  readonly eventFixtureId = input.required<string | number>();

  /**
   * Empty for people who aren't managers, which also keeps the requirements from loading. Rows
   * without a contact drop out, because flatMap flattens the empty array to nothing.
   */
  private readonly invitedMembers = computed(() => {
    const rows = [...this.view.selectedTeam(), ...this.view.viewListData()];
    return this.view.isManager() ? rows.flatMap(({ eventUser }) => eventUser.contact ?? []) : [];
  });
  /**
   * The sorted ids are joined to one string, so the same people in another order give the same
   * key: 5 and 12 become "12,5" either way, as sort() compares text. With nobody invited the
   * string is empty and turns into undefined, for which a resource doesn't call its loader.
   */
  private readonly loadedRequirements = resource({
    // Load the requirements only if other people are invited, and not again after each answer.
    params: shallowEqualComputed(
      () =>
        this.invitedMembers()
          .map(({ userAccountId }) => userAccountId)
          .sort()
          .join() || undefined,
    ),
    // Labels and members are read as they are when the load starts. Only the joined ids in params
    // decide when to load again.
    loader: () =>
      this.teamRequirements.getRequirements(
        untracked(this.view.eventContactLabels).map(({ contactLabelId }) => contactLabelId),
        untracked(this.invitedMembers),
      ),
  });
  /** The memberships that the teams require. Only managers see them. */
  protected readonly requirements = computed(() =>
    this.loadedRequirements.hasValue() ? this.loadedRequirements.value() : undefined,
  );
  /** Whether the payments of at least one member are known. */
  protected readonly hasPaymentInformation = computed(() => {
    // While the requirements are missing this is an empty list, so the result is false. A member
    // whose checked membership is marked isUnknown doesn't count either.
    const members = [...(this.requirements()?.members.values() ?? [])];
    return members.some(({ checkedMembership }) => checkedMembership && !checkedMembership.isUnknown);
  });

  protected readonly isMatch = computed(() => this.view.event()?.eventType === 'Fixture');
  /** The people from whom a manager picks the team of a match. Changes only if other people are invited. */
  private readonly possiblePlayerIds = computed(() => {
    // An empty string means that there is nothing to look up, and the effect in the constructor
    // then does nothing.
    const picksTeam = this.isMatch() && this.view.isManager() && !!this.view.contactLabels();
    if (!picksTeam) return '';

    // An invitation has no id until the server knows it.
    const invited =
      this.view.event()?.eventUsersData?.data.filter(({ eventUserId }) => eventUserId > 0) ?? [];
    // A string compares by value, unlike a new array. When only an answer changes, the sorted ids
    // give an equal string and the effect that depends on it doesn't run again.
    return invited
      .map(({ userAccountId }) => userAccountId)
      .sort()
      .join();
  });
  /**
   * Stays undefined until the person chooses a section, so that section() can pick the default by
   * itself, even if the event loads later.
   */
  private readonly currentSection = signal<Section | undefined>(undefined);
  /** Whether the team is shown. Managers see it while they select it, and others once it is published. */
  protected readonly showsTeam = computed(() => {
    // An empty team is hidden from managers too. For others, a single condition is enough to hide
    // it: no match, no permission to see the team, or a draft that is still in the team sheet.
    if (!this.view.selectedTeam().length) return false;
    if (this.view.isManager()) return true;
    return this.isMatch() && this.view.canSeeTeam() && !this.selection.teamSheetContainsDraft();
  });
  /** All invited people who aren't in the team. If the team isn't shown separately, its players are included. */
  protected readonly squad = computed(() => {
    const team = this.view.selectedTeam();
    const otherInvitees = this.view.viewListData();
    if (this.showsTeam() || !team.length) return otherInvitees;

    // groups() sorts rows by eventStatus, so players who are listed with the others need their own
    // answer there, or "unknown" if they gave none. The new eventStatus must come after the
    // spread, or the row's old value would win.
    const teamByAnswer = team.map(({ availableStatus = 'unknown', ...row }) => ({
      ...row,
      eventStatus: availableStatus,
    }));
    // Sorted again because the players were appended at the end. groups() cuts off the list by
    // position, so the order decides who is drawn first.
    return sortInvitees([...otherInvitees, ...teamByAnswer], this.view.sortBy());
  });
  protected readonly section = computed<Section>(() => {
    // This comes before the person's choice. If the last player is removed while the team is open,
    // the page falls back to the squad, but the choice is kept and applies again once there is a
    // team to show.
    if (!this.showsTeam()) return 'squad';
    // People who aren't invited only see the team, but not the other names.
    return this.currentSection() ?? (this.areInviteesHidden() ? 'teamsheet' : 'squad');
  });
  /**
   * One entry with a negative userAccountId is enough to treat the names as hidden. Until the
   * event is loaded the result is false.
   */
  protected readonly areInviteesHidden = computed(
    () => !!this.view.event()?.eventUsersData?.data.some(({ userAccountId }) => userAccountId < 0),
  );
  /** Whether managers are currently answering for others. */
  protected readonly showManageOptions = signal(false);
  /**
   * A linked signal can be written like a normal one, but starts again when its source changes.
   * After two calls of showMoreRows() it holds 180, and changing the section sets it back to 60.
   */
  protected readonly visibleRowCount = linkedSignal({
    source: this.section,
    computation: () => ROWS_PER_BLOCK,
  });
  /** The visible rows, grouped by the people's answers. */
  protected readonly groups = computed(() => {
    // The list is cut before it is grouped, while the counts use the whole squad. With 50
    // available people followed by 30 unknown ones, the first 60 rows give a group of 50 and one
    // with 10 rows, whose count already says 30.
    const squad = this.squad();
    const visibleRows = squad.slice(0, this.visibleRowCount());
    const groups = ANSWER_GROUPS.map((answer) => ({
      key: answer,
      count: squad.filter(({ eventStatus }) => eventStatus === answer).length,
      rows: visibleRows.filter(({ eventStatus }) => eventStatus === answer),
    }));
    // A group appears only once one of its rows is within the visible part, even if its count is
    // above zero before that.
    return groups.filter(({ rows }) => rows.length);
  });
  private readonly isKestroLocation = computed(() => hasCheckIn(this.view.event() ?? {}));
  /** The people who have checked in at the venue, for a match with a check-in. */
  private readonly checkIns = resource({
    params: shallowEqualComputed(() => {
      // Only the id leaves this computed value, so other changes to the event don't ask for the
      // check-ins again. False and a missing id both become undefined, which leaves the resource
      // idle.
      const isAsked = this.isMatch() && this.view.isManager() && this.isKestroLocation();
      return (isAsked && this.view.event()?.eventFixtureId) || undefined;
    }),
    loader: ({ params }) => this.kestro.getCheckInsOfEvent(params),
  });
  /**
   * Undefined means that the check-ins aren't known, because they weren't asked for, are still
   * loading or failed to load. An empty set means that they are known and nobody has checked in.
   * hasValue() has to come first, as reading the value of a failed resource can throw.
   */
  protected readonly kestroData = computed(() => {
    const checkIns = this.checkIns.hasValue() && this.checkIns.value();
    return checkIns ? new Set(checkIns.map(({ userAccountId }) => userAccountId)) : undefined;
  });
  private readonly asksConsent = computed(() =>
    needsHockeyConsent(this.view.currentClub(), this.view.currentUser()),
  );
  /** The marks beside the names. The legend explains only these. */
  protected readonly visibleMarks = computed(() => {
    // Looks at all rows of the section, not just the drawn ones, so the legend doesn't grow while
    // the person scrolls. Check-ins count only for the team.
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
    // Filtering the keys of memberMarks keeps the legend in their fixed order, whatever order the
    // rows bring the marks in.
    return (Object.keys(memberMarks) as MemberMark[]).filter((mark) => found.has(mark));
  });
  protected readonly memberMarks = memberMarks;
  protected readonly isInTeam = isInTeam;
  protected readonly currentResponse = currentResponse;
  protected readonly visibilityLevels = computed(() => (this.isMatch() ? [0, 1, 2, 3] : [0, 1, 2]));
  protected readonly quickAnswers = computed<ResponseType[]>(() =>
    this.isMatch() ? ['Yes', 'No'] : ['Yes', 'Maybe', 'No'],
  );
  protected readonly answers: ResponseType[] = ['Yes', 'Maybe', 'No'];
  protected readonly answerIcons = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  /** Whether to ask the manager to confirm the team, from the day before the match. */
  protected readonly needsTeamConfirmation = computed(() => {
    // A confirmed team has a value above 0 here, which needsMatchFees requires, so the two prompts
    // are never shown together. A missing value counts as not confirmed.
    const { teamConfirmed = -1 } = this.view.event() ?? {};
    const isReady = this.view.selectedTeam().length > 0 && !this.selection.teamSheetContainsDraft();
    const isOn = this.isMatch() && !this.view.isCancelled();
    return isOn && isReady && teamConfirmed < 1 && this.showMatchFeePrompt();
  });
  /**
   * With a match time, this turns true 1 day earlier: for a match on Saturday at 15:00, after
   * Friday at 15:00. Without one, the start date must have passed, and if that is missing too, the
   * default of 0 gives false.
   */
  private readonly showMatchFeePrompt = computed(() => {
    const { matchTime = -1, startDate = 0 } = this.view.event() ?? {};
    if (matchTime < 1) return startDate > 0 && startDate < this.dates.now();
    return this.dates.fromMillis(matchTime).minus({ days: 1 }).toMillis() < this.dates.now();
  });

  /**
   * Whether to offer charging the players, once the team is published. For a cancelled match, only existing payments
   * are shown.
   */
  protected readonly needsMatchFees = computed(() => {
    const { teamConfirmed = -1, feesConfirmed = -1 } = this.view.event() ?? {};
    // A cancelled match with feesConfirmed at 1 still passes, but with 0 or no value it doesn't,
    // so no new charges are offered for it.
    const isDue = !this.view.isCancelled() || feesConfirmed > 0;
    return (
      this.isMatch() && teamConfirmed > 0 && isDue && this.showMatchFeePrompt() && this.view.canCollectMoney()
    );
  });
  /** Whether the event sells places. Matches don't. */
  protected readonly hasPayments = computed(() => {
    // Any number above 0 sells places. Exactly 0 does so only together with at least one product,
    // and a missing number becomes -1, which never does.
    const { spacesAvailable = -1, stripeProductIds } = this.view.event() ?? {};
    const sells = spacesAvailable > 0 || (spacesAvailable === 0 && !!stripeProductIds?.length);
    return !this.isMatch() && sells && this.view.canCollectMoney();
  });
  protected readonly payments = new Task(async () => {
    const event = this.view.event();
    if (!event) return;

    const summaries = await this.invoices.getEventInvoiceSummary(event.eventFixtureId);
    if (!summaries) return;

    // The default covers an empty list of summaries, which then leads to the message that there
    // are no payments. If the summaries themselves are missing, the task has already ended without
    // a message.
    const [{ owingInvoices, paidInvoices } = { owingInvoices: [], paidInvoices: [] }] = summaries;
    if (owingInvoices.length + paidInvoices.length) return this.reviewFees(event);
    void this.alerts.showMessage('events.detail.noPayments', 'events.detail.noPaymentsDetail');
  });
  protected readonly startMatchFees = new Task(async () => {
    const event = this.view.event();
    if (!event) return;
    // Fees that are already confirmed are opened for review. Otherwise the set-up would start a
    // second time for the same match.
    if ((event.feesConfirmed ?? -1) > 0) return this.reviewFees(event);
    await this.fees.setUpMatchFees(event.eventFixtureId, undefined, event);
  });

  protected readonly confirmTeam = new Task(async () => {
    const event = this.view.event();
    if (event) {
      await this.pickers.confirmTeam(event.eventFixtureId);
    }
  });

  constructor() {
    super();
    // Only a page reached by its own URL records that address. In a modal or an ion-nav, the
    // router's URL belongs to the page underneath.
    const isPage = !this.isInModal && !this.stack;
    if (isPage) {
      this.view.pageAddress.set(this.router.url);
    }
    // The id may arrive as text from the URL: "42" becomes 42, and text that isn't a number
    // becomes NaN and then 0.
    effect(() => this.view.eventFixtureId.set(Number(this.eventFixtureId()) || 0));
    // possiblePlayerIds() is meant to be the only trigger. loadOtherSelections() reads the event
    // before its first await, so without untracked every change of the event would start another
    // load.
    effect(() => {
      if (this.possiblePlayerIds()) {
        untracked(() => void this.loadOtherSelections());
      }
    });
    // Does nothing until an event with an id is there, and keeps watching while the clubs match,
    // so a later change of the current club is noticed too.
    const leaveOnce = effect(() => {
      const { eventFixtureId, addressBookId } = this.view.event() ?? {};
      const isOfCurrentClub = addressBookId === this.view.currentClub().addressBookId;
      if (!eventFixtureId || isOfCurrentClub) return;

      // Destroyed before leaving, so that another change of the event or club can't show the
      // message or navigate a second time.
      leaveOnce.destroy();
      untracked(() => this.leaveEventOfOtherClub());
    });
  }

  /** Shows who already plays for another team that day. Otherwise, two coaches could both count on the same player. */
  private async loadOtherSelections(): Promise<void> {
    const event = this.view.event();
    if (event) {
      await this.events.getPlayerSelectionData(event, this.view.contactLabels() ?? []);
    }
  }

  private leaveEventOfOtherClub(): void {
    void this.toasts.presentToast('events.detail.otherClub');
    // Leaving starts 1 second after the message is requested, without waiting for the message to
    // close.
    setTimeout(() => void this.onCancel(), LEAVE_DELAY_MS);
  }

  /**
   * Ionic calls this each time the page has been entered, so it also runs when the person returns
   * to a page that was kept in memory.
   */
  async ionViewDidEnter(): Promise<void> {
    await this.statusBar.setLight();
  }

  /**
   * Everything except "teamsheet" becomes "squad", so the signal never holds an unexpected value
   * from the template.
   */
  protected showSection(section: unknown): void {
    this.currentSection.set(section === 'teamsheet' ? 'teamsheet' : 'squad');
  }

  protected showMoreRows({ target: infiniteScroll }: InfiniteScrollCustomEvent): void {
    this.visibleRowCount.update((count) => count + ROWS_PER_BLOCK);
    // Completing in the next frame gives the larger row count a chance to be drawn before the
    // scroller can ask for more. A count beyond the end of the list does no harm, because slice()
    // stops there.
    requestAnimationFrame(() => void infiniteScroll.complete());
  }

  /** Switches between selecting people and answering for them. */
  protected manage(): void {
    this.showManageOptions.update((isOn) => !isOn);
    const isAnsweringForOthers = this.showManageOptions();
    if (isAnsweringForOthers) {
      void this.toasts.presentToast(
        'events.detail.managingAvailability',
        'events.detail.captainsAndManagersOnly',
      );
    } else {
      void this.toasts.presentToast('events.detail.manageSelection');
    }
  }

  protected async setSortBy(): Promise<void> {
    const currentOrder = this.view.sortBy();
    const orders: SortChoice[] = ['statusName', 'statusResponse'];
    const sellsProducts = !!this.view.event()?.stripeProductIds?.length;
    if (sellsProducts) {
      orders.push('statusPaid');
    }
    const chosenOrder = await this.sheets.choose(
      'events.detail.sort.title',
      orders.map((order) => ({
        label: `events.detail.sort.${order}`,
        value: order,
        checked: order === currentOrder,
      })),
    );
    // Closing the sheet without a choice keeps the current order. A new order goes to the view
    // service, where squad() reads it as well.
    if (chosenOrder) {
      this.view.sortBy.set(chosenOrder);
    }
  }

  /** Ticks a row, or opens a menu for the person. */
  protected async openRow(row: InviteeRow): Promise<void> {
    // In select mode, people who are already in the team can't be ticked, so a tap on them opens
    // the menu as usual.
    if (this.selection.selectMode() && !isInTeam(row)) {
      this.selection.toggle(row);
      return;
    }
    if (this.view.isManager()) {
      await this.memberMenu.openMenu(row);
    } else {
      await this.memberMenu.openMember(row);
    }
  }

  protected async options(tap: Event): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const choice = await this.chooseOption(event, tap);
    // Functions, so that nothing starts before the choice is known. An option without an entry
    // here is ignored by the optional call below, as is a menu that was closed without a choice.
    const actions: Partial<Record<DetailOption, () => Promise<unknown>>> = {
      addParticipants: () => this.addParticipants(),
      longTerm: () => this.longTermAvailability(),
      message: () => this.messageMembers(event),
      assignAttendance: () =>
        this.modals.open(assignHelper, { event, isAttendance: true }, { backdropDismiss: false }),
      fines: () => this.reviewFees(event),
      kestro: () => this.openAttendanceRegister(),
      download: () => this.downloadInvitees(event),
      resetInvites: () => this.resetInvites(event),
      clearAvailability: () => this.eventUtils.clearAvailability(event),
    };
    if (choice) {
      await actions[choice]?.();
    }
  }

  private chooseOption(event: EventFixture, tap: Event): Promise<DetailOption | undefined> {
    const options = {
      isManager: this.view.isManager(),
      collects: this.view.canCollectMoney(),
      onMobile: this.isMobile,
      isAvailability: this.showManageOptions(),
      showLongTerm: this.isMatch(),
      assignAttendance: !this.isMatch(),
      isKestroLocation: this.isMatch() && this.isKestroLocation(),
      event,
    };
    return this.modals.open(eventDetailOptionsMenu, options, { openedBy: tap });
  }

  /** Writes to the team if that is shown, and otherwise to the invited people. */
  private async messageMembers(event: EventFixture): Promise<void> {
    // The invitees are loaded first, since the team is read from the view right after. Only a
    // missing result stops here; an empty list still counts as loaded.
    const areInviteesLoaded = !!(await this.view.loadInvited());
    if (!areInviteesLoaded) return;

    const team = this.view.selectedTeam().map(({ eventUser }) => eventUser);
    if (this.section() === 'teamsheet' && team.length) {
      await this.messages.sendEventBroadcastMessage(event, team, 'selected');
    } else {
      await this.actions.messageInvited(event);
    }
  }

  private async downloadInvitees(event: EventFixture): Promise<void> {
    const invitees = await this.view.loadInvited();
    if (invitees) {
      await this.messages.inviteDataDownload(event, invitees, 'invited');
    }
  }

  /**
   * Passes on only the first label of the event, which is undefined if the event has none.
   */
  private async reviewFees({ eventFixtureId, contactLabelIds }: EventFixture): Promise<void> {
    await this.fees.reviewFees(eventFixtureId, contactLabelIds[0]);
  }

  /** Invites the current members of the teams again, for this event or for all events of its type. */
  private async resetInvites({ eventFixtureId, eventType, contactLabelIds }: EventFixture): Promise<void> {
    const header = this.language.text(`events.detail.reset.${eventType}`);
    const question = this.language.text('events.detail.reset.question');
    const explanation = this.language.text('events.detail.reset.extra');
    const isSure = await this.alerts.confirm(
      header,
      markup`${question}<br /><br />${explanation}`,
      'events.detail.reset.continue',
    );
    // Both questions have to be answered before anything is sent, so cancelling either of them
    // leaves the invitations as they are.
    if (!isSure) return;

    const choice = await this.alerts.ask(header, `events.detail.reset.which${eventType}`, {
      this: 'events.detail.reset.this',
      all: 'events.detail.reset.all',
    });
    if (!choice) return;

    // For this event alone, its own id is the whole list. For all events, the list of ids stays
    // undefined, and the type and labels describe which ones are meant.
    const resetInvitees = () =>
      choice === 'this'
        ? this.events.resetEventUsers(eventFixtureId, [eventFixtureId])
        : this.events.resetEventUsers(eventFixtureId, undefined, [eventType], contactLabelIds);
    await this.loader.withLoader(resetInvitees, MINUTE_MS);
  }

  protected async addParticipants(): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const inviteeIds = event.eventUsersData?.data.map(({ userAccountId }) => userAccountId) ?? [];
    const chosenMembers = await this.pickers.addParticipants({
      action: 'inviteToEvent',
      allowMultiple: true,
      excludedContacts: inviteeIds,
    });
    // The picker is already told to leave out the invitees. Filtering its result again makes sure
    // that nobody from that list is invited twice, and if nobody new remains, the loader isn't
    // shown.
    const newMembers = chosenMembers?.filter(({ userAccountId }) => !inviteeIds.includes(userAccountId));
    if (!newMembers?.length) return;

    const sendInvitations = () => this.pickers.addContactsOneByOne(newMembers, event);
    await this.loader.withLoader(sendInvitations, MINUTE_MS, { offline: true });
    this.selection.debounceChanges();
  }

  protected async openAttendanceRegister(): Promise<void> {
    const eventFixtureId = this.view.eventFixtureId();
    await this.modals.open(attendanceRegister, { eventFixtureId, isFixture: this.isMatch() }, sidePanel);
    // Load the check-ins again, because they are shown as marks here.
    this.kestro.expireCachedCheckIns(eventFixtureId);
    // Expiring comes first, or the reload could be answered from the cache. If the check-ins were
    // never asked for, the resource is idle and reload() does nothing.
    this.checkIns.reload();
  }

  /** Shows the answers of the team's members on many days, and lets managers select some of them there. */
  protected async longTermAvailability(selectMode = false): Promise<void> {
    const isManager = this.view.isManager();
    // Others get no callback, so they can't apply a selection from the table. The ticks are passed
    // as a copy, which leaves the set on this page untouched.
    await this.eventUtils.longTermAvailability({
      contactLabels: this.view.eventContactLabels(),
      event: this.view.event(),
      selectMode,
      callBack: isManager ? (change) => this.applySelection(change) : undefined,
      preliminarySelection: [...this.selection.checked()],
    });
  }

  /** Applies the ticks from the table. Returns false to keep the table open. */
  private async applySelection({ removeFromDraft, addToDraft }: DraftChange): Promise<boolean> {
    // Removals come before additions. If the manager declines, nothing has changed yet and the
    // additions are skipped too. With 2 removals and 3 additions, both players are removed one
    // after the other, and then the 3 replace the ticks and are confirmed.
    if (removeFromDraft.length) {
      const isSure = await this.confirmRemoval(removeFromDraft);
      if (!isSure) return false;
      for (const { eventUser } of removeFromDraft) {
        await this.selection.selectPlayerDraft({ eventStatus: 'selected', eventUser }, true);
      }
    }
    if (!addToDraft.length) return true;

    const addedIds = addToDraft.map(({ eventUser }) => eventUser.userAccountId);
    // Replaces all earlier ticks and doesn't add to them. confirmSelection() takes no arguments,
    // so the ticks must be set before the call, and its result decides whether the table closes.
    this.selection.checked.set(new Set(addedIds));
    return this.selection.confirmSelection();
  }

  private confirmRemoval(players: DraftChange['removeFromDraft']): Promise<boolean> {
    const names = players.map(({ contact }) => fullName(contact)).join(' & ');
    return this.alerts.confirm(
      'events.longTerm.remove',
      this.language.text('events.longTerm.removeText', { names }),
      'events.detail.reset.continue',
    );
  }

  protected async onCancel(): Promise<void> {
    // Inside an ion-nav with an earlier page, going back is enough and the URL stays as it is.
    // Without an ion-nav the result is undefined, and the URL decides below.
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
      return;
    }
    const currentUrl = this.router.url;
    // The event's own page has the same URL, but with "open" in place of "details".
    const eventUrl = currentUrl.replace(/\/details(?=(-md)?\/)/, '/open');
    await this.navigation.navigateBack(eventUrl);
    // The address is unchanged if it had no "details" part to replace, or if the navigation didn't
    // go through. The list of events is then the way out, so that the person isn't stuck here.
    const isStillHere = this.router.url === currentUrl;
    if (isStillHere) {
      await this.navigation.navigateBack('/app/events');
    }
  }
}
