/*
 * Feeds an id or a ready event into a view service, and derives from that service's signals what
 * the template shows. Loading of prices, forecast, registration answers and league data hangs on
 * small string keys, so that a new event object with the same facts doesn't start it again.
 * Ionic's enter and leave hooks switch the signal isInView, which gates the effects that concern a
 * visible page. The same component runs as a page, in a modal, in a navigation stack, beside a
 * calendar or inside the import page, so the methods that navigate first find out where they are.
 */
import { NgComponentOutlet } from '@angular/common';
import {
  afterNextRender,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ReadNotificationsService } from '@app/home/data/read-notifications.service';
import { StoredNotificationsService } from '@app/home/data/stored-notifications.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { RightsService } from '@app/session/data/rights.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { EventDateIconComponent } from '@app/shared/components/event-date-icon.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { ToolTipService } from '@app/shared/data/tool-tip.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { LinkTextPipe } from '@app/shared/pipes/link-text.pipe';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { slotPanel } from '@app/shared/slot-panel';
import { hasCheckIn, hasStarted } from '@common/events';
import { dependantIdsOf, fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import { hasScore, isScore } from '@common/scores';
import { CRICKET } from '@common/sports';
import { wait } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import type { RefresherCustomEvent, ViewDidEnter, ViewWillLeave } from '@ionic/angular';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { Platform } from '@ionic/angular/platform';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { AttendanceSummaryComponent } from '../components/attendance-summary.component';
import { EventItemComponent } from '../components/event-item.component';
import { EventTicketsComponent } from '../components/event-tickets.component';
import { EventVenueComponent } from '../components/event-venue.component';
import { EventWeatherComponent } from '../components/event-weather.component';
import { ListDetailLabelComponent } from '../components/list-detail-label.component';
import { MatchStatsListComponent } from '../components/match-stats-list.component';
import { CompetitionsService } from '../data/competitions.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventPictureService } from '../data/event-picture.service';
import { EventProductsService } from '../data/event-products.service';
import { EventViewService } from '../data/event-view.service';
import { EventWeatherService } from '../data/event-weather.service';
import { playerIdsInCare } from '../data/invitee-lists';
import type { MatchResult } from '../data/match-result';
import { OpenEventActionsService } from '../data/open-event-actions.service';
import type { EventOption } from '../data/open-event-options';
import { PlayCricketService } from '../data/play-cricket.service';
import { attendanceRegister, manageEventPage, manageEventPath, matchResultForm } from '../events.screens';

type Section = 'details' | 'teamsheet';

/**
 * Gives the page time to settle before the tip looks for the share button and the check-in panel
 * is told of the visit.
 */
const TIP_DELAY_MS = 1000;

/** Shows an event to everybody who is invited. It can be a page, a pane beside the calendar, or part of a modal. */
@Component({
  selector: 'app-open-event',
  imports: [
    ionic,
    AttendanceSummaryComponent,
    ContactLabelIconComponent,
    DateTimePipe,
    EventDateIconComponent,
    EventItemComponent,
    EventTicketsComponent,
    EventVenueComponent,
    EventWeatherComponent,
    LinkTextPipe,
    ListDetailLabelComponent,
    MatchStatsListComponent,
    NgComponentOutlet,
    SafePipe,
    TranslatePipe,
    UserImageComponent,
  ],
  providers: [EventPictureService, EventViewService, OpenEventActionsService],
  templateUrl: './open-event.page.html',
  styleUrl: './open-event.page.css',
})
export class OpenEventPage extends ModalScreen<void> implements ViewDidEnter, ViewWillLeave {
  protected readonly view = inject(EventViewService);
  protected readonly actions = inject(OpenEventActionsService);
  private readonly events = inject(EventFixtureService);
  private readonly readNotifications = inject(ReadNotificationsService);
  private readonly competitions = inject(CompetitionsService);
  private readonly eventProducts = inject(EventProductsService);
  private readonly leagues = inject(PlayCricketService);
  private readonly forecasts = inject(EventWeatherService);
  private readonly addressBook = inject(AddressBookService);
  /**
   * Kept as a signal so that showCancelledUser can depend on the loading of the members. The names
   * themselves come from the address book.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  private readonly loader = inject(LoaderService);
  private readonly alerts = inject(AlertsService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly device = inject(Platform);
  private readonly dates = inject(DateTimeService);
  private readonly keyboard = inject(KeyboardService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly popovers = inject(PopoverController);
  private readonly statusBar = inject(StatusBarService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly tips = inject(ToolTipService);
  private readonly toasts = inject(ToastService);
  private readonly picture = inject(EventPictureService);
  private readonly injector = inject(Injector);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly route = inject(ActivatedRoute);
  /**
   * Null unless the page lies in an IonNav. If there is one, going forward and back happens in
   * that stack instead of the router.
   */
  protected readonly stack = inject(IonNav, { optional: true });
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /**
   * Determined once from the URL at creation. A URL such as '/app/events/open-md/5' counts as
   * beside a calendar, but '/app/events/open/5' doesn't.
   */
  protected readonly isBesideCalendar = !this.isInModal && !!calendarPathBeside(this.router.url);

  /** The id comes from the page's URL, or from the page that opens this one as a modal. */
  readonly eventFixtureId = input<string | number>();
  /** The event, if the page that opens this one already has it. */
  readonly event = input<EventFixture>();
  /** Used beside the calendar of a day, where there is only room for the most important facts. */
  readonly justDayCal = input(false);
  /** Used beside the selection manager. */
  readonly selectionManager = input(false);
  /** Used as a part of the import page, which has its own header. */
  readonly fromImport = input(false);

  /**
   * Tells onCancel where the person came from. A missing or malformed id becomes 0, which means no
   * origin.
   */
  private readonly originIds = toSignal(
    this.route.queryParamMap.pipe(
      map((query) => ({ team: parseId(query.get('fromTeam')), chat: parseId(query.get('fromChat')) })),
    ),
    { initialValue: { team: 0, chat: 0 } },
  );
  protected readonly notPuppet = !inject(EventPublishService).showPuppet();

  protected readonly section = signal<Section>('details');
  /**
   * Falls back to the details while there is no team sheet. The person's choice is kept in
   * section, so the team sheet shows again once it exists.
   */
  protected readonly shownSection = computed(() => (this.view.hasTeamSheet() ? this.section() : 'details'));
  /**
   * Whether to offer the chat of the team outside the team sheet. Selected players and their parents can write to the
   * others, even if the team isn't published.
   */
  protected readonly hasTeamChat = computed(() => {
    // The family consists of the user and the dependants in the current club. One selected member
    // of it is enough for the chat.
    const { userAccountId, dependants } = this.view.currentUser();
    const dependantIds = dependantIdsOf({ dependants }, this.view.currentClub().addressBookId);
    const familyIds = [userAccountId, ...dependantIds];
    const isFamilySelected = this.view
      .selectedTeam()
      .some(({ eventUser }) => familyIds.includes(eventUser.userAccountId));
    const isMatch = this.view.event()?.eventType === 'Fixture';
    const isFullPage = !this.justDayCal() && this.notPuppet;
    return isMatch && isFamilySelected && !this.view.hasTeamSheet() && isFullPage;
  });
  protected readonly title = computed(() => {
    const event = this.view.event();
    return event ? `event.kind.${event.eventType}` : '';
  });
  /**
   * Prefers the sentence made from the event's old and new teams. If that is empty, the names of
   * the current teams are used.
   */
  protected readonly getTeamsSentence = computed(() => {
    const event = this.view.event();
    const sentence =
      event && this.generalUtils.invitedTeamsSentence(event, this.view.oldAndNewContactLabels());
    // This page has room for the names of all teams.
    return sentence || this.generalUtils.getTeamsSentence(this.view.eventContactLabels(), '');
  });
  protected readonly managerOptions = signal(false);
  /** The graphics that are suggested for a match. */
  protected readonly graphics = computed(() => [
    { text: 'teamsheet', icon: 'teamsheet' },
    { text: 'result', icon: this.view.theSport() === CRICKET ? 'cricketResult' : 'result' },
  ]);
  /**
   * A cancelled event doesn't count as begun, even after its start.
   */
  protected readonly hasBegun = computed(() => {
    const event = this.view.event();
    return !!event && !this.view.isCancelled() && hasStarted(event, this.dates.now());
  });
  protected readonly hasResult = computed(() => {
    const event = this.view.event();
    return !!event && hasScore(event);
  });
  /**
   * Needs a cricket match with an id from a league's platform and a score for at least one side. A
   * match whose notes contain 'Conceded', with that capital, has no scorecard.
   */
  protected readonly hasScorecard = computed(() => {
    const { platformData, notes, homeScore, awayScore } = this.view.event() ?? {};
    const isScored = isScore(homeScore) || isScore(awayScore);
    const isConceded = notes?.includes('Conceded');
    return this.view.theSport() === CRICKET && !!platformData?.fixtureId && isScored && !isConceded;
  });
  /**
   * The ids are joined to a string, which is compared by its value, so a changed event with the
   * same products doesn't load them again. The loader splits it back: '12,34' becomes 12 and 34.
   * An event without products gives undefined, for which Angular doesn't run the loader.
   */
  private readonly products = resource({
    // Visitors of another website don't see the prices.
    params: shallowEqualComputed(() =>
      this.justDayCal() ? undefined : this.view.event()?.stripeProductIds?.join() || undefined,
    ),
    loader: ({ params }) => this.eventProducts.initProducts(false, params.split(',').map(Number)),
  });
  /** The price of the event. */
  protected readonly productsSentence = computed(() => {
    const event = this.view.event();
    // The value of a failed resource throws when it is read, so hasValue has to come first.
    const products = this.products.hasValue() && this.products.value();
    if (!event || !products) return '';

    // If people have to buy a ticket or can buy a pass, the section with the tickets already shows the prices.
    const hasTicketSection = event.requiresPrepayment || products.some(isPass);
    // A match shows its price here in any case, because sellsTickets excludes matches. A social
    // with a pass on sale hides it, and one with neither a pass nor prepayment shows it.
    const showsPrice = event.eventType === 'Fixture' || !hasTicketSection;
    return showsPrice ? this.eventProducts.calcProductSentence(event, true) : '';
  });
  protected readonly sellsTickets = computed(() => {
    const { eventType, stripeProductIds } = this.view.event() ?? {};
    const isOnSale = eventType !== 'Fixture' && !!stripeProductIds?.length && !this.view.isDeleted();
    return isOnSale && this.notPuppet && !this.justDayCal();
  });
  /**
   * Undefined means that there is nobody to name. An empty name means that somebody is recorded
   * whose contact isn't in the address book yet.
   */
  protected readonly showCancelledUser = computed(() => {
    const { cancelledById } = this.view.event()?.responseOptions ?? {};
    if (!cancelledById || !this.view.isCancelled()) return undefined;
    // Reading this signal updates the name when the members are loaded, which takes longer on a new device.
    this.members();
    const contact = this.addressBook.getContactSync(cancelledById);
    return { name: contact ? fullName(contact) : '' };
  });
  /** Whether the reader sees the answers of others. */
  protected readonly showsOtherAnswers = computed(() => {
    const event = this.view.event();
    if (!event || event.eventType === 'Social' || this.selectionManager()) return false;
    // A missing option counts as visible. If it is explicitly false, just the managers see the
    // answers.
    return event.publishOptions?.availabilityVisible !== false || this.view.isManager();
  });
  /**
   * The limit matters only between teams, so an event with one team doesn't mention it.
   */
  protected readonly limitsManagers = computed(() => {
    const { responseOptions, contactLabelIds = [] } = this.view.event() ?? {};
    return !!responseOptions?.limitManagers && contactLabelIds.length > 1 && this.view.mightOfBeenManager();
  });
  /**
   * The nested defaults keep this from failing while the event or its competition is still
   * missing. The id of the table is passed on for leagues alone, and for other competitions it is
   * undefined.
   */
  protected readonly league = computed(() => {
    const { website, competitionData: { compType, flId } = {} } = this.view.eventCompetition() ?? {};
    return { website: website?.trim(), flId: compType === 'League' ? flId : undefined };
  });
  /** Whether managers can ask for the event to be shown on the home page of the club's website. */
  protected readonly showPromote = computed(() => {
    const { publishedEvents, promotedContent } = this.view.currentClub().sitesData?.sitesContent ?? {};
    return !!publishedEvents && !!promotedContent;
  });
  /**
   * One reason is enough to show the tools, but each of them requires the person to be a manager.
   * Attendance counts here just for training.
   */
  protected readonly hasTools = computed(() => {
    if (!this.view.isManager()) return false;
    const isTraining = this.view.event()?.eventType === 'Training';
    const canMarkTraining = isTraining && this.canMarkAttendance();
    return this.hasBegun() || this.showPromote() || canMarkTraining || !!this.actions.showVimbly();
  });
  /** Whether players can be checked in at the venue of this match. */
  protected readonly showCheckIn = computed(() => hasCheckIn(this.view.event() ?? {}));
  /** Whether people can be marked as present. A cancelled event has nobody to mark. */
  protected readonly canMarkAttendance = computed(
    () => !this.view.isCancelled() && (this.view.event()?.eventType !== 'Fixture' || this.showCheckIn()),
  );
  /** The people for whom a ticket can be bought. Any member can buy one for a social, even without a team. */
  protected readonly ticketBuyers = computed(() => {
    const invitedFamily = this.view.availabilityViewsRequired();
    const currentUser = this.view.currentUser();
    const isInvited = invitedFamily.some(({ userAccountId }) => userAccountId === currentUser.userAccountId);
    const isSocial = this.view.event()?.eventType === 'Social';
    // The user is put first if the invitation doesn't include them. Without the check for
    // isInvited, an invited user would be listed twice.
    return isSocial && !isInvited ? [currentUser, ...invitedFamily] : invitedFamily;
  });
  /** Whether to link to the check-ins. A modal can't lead to another page. */
  protected readonly showKestroReview = computed(() => this.showCheckIn() && !this.isInModal && !this.stack);

  /**
   * The key holds the three facts that the forecast depends on: event, time and address. Editing
   * the title therefore doesn't load it again, but moving the match to another venue does.
   */
  private readonly forecast = resource({
    params: shallowEqualComputed(() => {
      const { eventFixtureId = 0, matchTime = -1, locationAddress } = this.view.event() ?? {};
      return `${eventFixtureId} ${matchTime} ${locationAddress?.addressId}`;
    }),
    // Reads the event itself, because the key is just text. Beside the calendar of a day it
    // answers with an empty list and asks for no forecast.
    loader: () => {
      const event = this.view.event();
      return event && !this.justDayCal() ? this.forecasts.loadWeather(event) : Promise.resolve([]);
    },
  });
  protected readonly weatherToDraw = computed(() => (this.forecast.hasValue() ? this.forecast.value() : []));
  /** Whether the forecast is loading. Its place is kept free, so that nothing below it moves. */
  protected readonly isWeatherLoading = computed(() => {
    const event = this.view.event();
    return (
      !!event && !this.justDayCal() && this.forecast.isLoading() && this.forecasts.canHaveForecast(event)
    );
  });

  /**
   * On between entering and leaving the page, and off while the event is being edited. The toast
   * for a deleted event, the read marks and the stored answers wait for it.
   */
  private readonly isInView = signal(false);
  private readonly areNotificationsLoaded = toSignal(inject(StoredNotificationsService).isUpToDate);
  /**
   * Counts how often the page was entered. At zero, the key below stays empty, so no comparison
   * starts before the first visit.
   */
  private readonly visitCount = signal(0);
  /**
   * A key that changes with each visit to a match from a league's platform. Each change starts a comparison of the
   * match with the platform. It is empty for all other events.
   */
  private readonly platformCheckKey = computed(() => {
    const { eventFixtureId, platformData } = this.view.event() ?? {};
    // Without loaded labels the person's rights and teams may still be unknown, so the comparison
    // waits for them.
    const areLabelsLoaded = !!this.view.contactLabels()?.length;
    const isFullPage = this.notPuppet && !this.justDayCal();
    if (!areLabelsLoaded || !isFullPage || !platformData?.fixtureId || !this.visitCount()) return '';
    // The key contains the person's rights, because these may be loaded later than the event.
    return `${this.visitCount()} ${eventFixtureId} ${this.view.isManager()}`;
  });

  private readonly rights = inject(RightsService).rights;
  /**
   * The ids of the players whose registration answers are stored on the device, because managers have to know of their
   * allergies beside the pitch.
   */
  private readonly playersInMyCare = computed(() => {
    // People responsible for safeguarding count like the event's managers here.
    const isResponsible = this.view.isManager() || this.rights().isSafeguarding;
    if (!this.isInView() || !isResponsible) return '';
    // Joined to text so that the effect in the constructor runs again when the ids change, not
    // whenever the event is a new object.
    return playerIdsInCare(this.view.event() ?? {}).join();
  });

  protected readonly checkInPanel = slotPanel(({ event }) => event?.checkIn);
  protected readonly reportPanel = slotPanel(({ event }) => event?.report);
  /** Only phones show the advert on this page. */
  protected readonly isPhone = this.device.is('ios') || this.device.is('android');
  protected readonly rewardsAdvert = slotPanel(({ rewardsAdvert }) => rewardsAdvert);
  /**
   * Raised some time after entering and after a refresh. The number is passed to the check-in
   * panel as an input, so a change of it reaches the panel even if the event is the same.
   */
  private readonly checkInVisits = signal(0);
  protected readonly checkInInputs = computed(() => ({
    event: this.view.event(),
    availabilityViewsRequired: this.view.availabilityViewsRequired(),
    visits: this.checkInVisits(),
  }));

  /**
   * Undefined while the section with the tickets isn't drawn, so doRefresh calls it conditionally.
   */
  private readonly tickets = viewChild(EventTicketsComponent);
  private readonly shareEvent = viewChild('shareEvent', { read: ElementRef<HTMLElement> });

  /**
   * The helper methods called here create effects, which need the injection context of the
   * constructor.
   */
  constructor() {
    super();
    this.showGivenEvent();
    // Tells the person about an event that is deleted while they look at it. Since editEvent turns
    // isInView off, deleting it oneself in the editor doesn't show the toast.
    effect(() => {
      if (this.isInView() && this.view.isDeleted()) {
        void this.toasts.presentToast('event.deleted');
      }
    });
    this.markNotificationsAsRead();
    effect(() => {
      // The key alone starts the comparison. The event is read without tracking it, or else the
      // changes that a comparison makes to the event could start the next one.
      const event = this.platformCheckKey() && untracked(this.view.event);
      if (event) {
        untracked(() => void this.checkPlatform(event));
      }
    });
    afterNextRender(() => {
      // Ionic doesn't call this for a page that is part of the import page.
      if (this.fromImport()) {
        void this.ionViewDidEnter();
      }
    });
    if (!this.notPuppet) {
      this.picture.loadTeam();
    }
    effect(() => {
      // An empty string stands for nobody to look after, and then nothing is loaded. The ids '7,9'
      // become the numbers 7 and 9 again.
      const playerIds = this.playersInMyCare();
      if (playerIds) {
        untracked(() => void this.storeRegistrationAnswers(playerIds.split(',').map(Number)));
      }
    });
    this.checkTeamsOfSeason();
  }

  private showGivenEvent(): void {
    // Read while the page is created, when the router still shows the address of this event. The
    // effect below can run later, after the person has moved on.
    const currentUrl = this.router.url;
    effect(() => {
      const event = this.event();
      // The given event is passed on together with the id, so the view service has something to
      // work with before it loads anything.
      this.view.preloadedEvent.set(event);
      // The id from the input wins over that of the given event. Text that isn't a number gives
      // NaN, which becomes 0 just like a missing id.
      this.view.eventFixtureId.set(Number(this.eventFixtureId() ?? event?.eventFixtureId) || 0);
      untracked(() => this.section.set('details'));
    });
    effect(() => {
      const isPartOfOtherPage = this.isInModal || this.stack || this.justDayCal() || this.fromImport();
      // A page inside another one would record the address of its host, so those cases are left
      // out.
      if (!isPartOfOtherPage && this.notPuppet) {
        this.view.pageAddress.set(currentUrl);
      }
    });
  }

  private markNotificationsAsRead(): void {
    effect(() => {
      // Reading this signal runs the effect again when more notifications are loaded. Some arrive later than the event.
      this.areNotificationsLoaded();
      // While the page isn't in view the id is undefined, and the notifications stay unread.
      const eventFixtureId = this.isInView() ? this.view.event()?.eventFixtureId : undefined;
      if (eventFixtureId) {
        untracked(() => void this.readNotifications.markEventNotificationAsRead(eventFixtureId));
      }
    });
  }

  /** If the event has teams of an earlier season, offers their managers to replace these. */
  private checkTeamsOfSeason(): void {
    // Being a boolean, this changes just when the answer changes. Further updates of an event with
    // archived teams therefore don't repeat the question.
    const hasArchivedTeams = computed(
      () => this.view.isManager() && this.view.eventContactLabels().some(isArchived),
    );
    effect(() => {
      const event = hasArchivedTeams() && untracked(this.view.event);
      if (event) {
        untracked(() => void this.actions.checkSeasonDates(event));
      }
    });
  }

  /**
   * Runs whenever Ionic has shown the page, also on returning to it. The order matters: the
   * platform state is reset before the visit is counted, because counting it can start a
   * comparison.
   */
  async ionViewDidEnter(): Promise<void> {
    await this.statusBar.setLight();
    void this.keyboard.showAccessoryBar(true);
    // The puppet view just needs its picture. It ends here, so isInView stays off and the visit
    // isn't counted.
    if (!this.notPuppet) {
      await this.picture.initPuppet();
      return;
    }

    this.actions.checkedPlatform.set(false);
    this.visitCount.update((count) => count + 1);
    this.isInView.set(true);
    // The person may leave during this pause. The tip copes with that, as it checks whether its
    // button is still in the document.
    await wait(TIP_DELAY_MS);
    this.checkInVisits.update((count) => count + 1);
    await this.showTipToShare();
  }

  private async showTipToShare(): Promise<void> {
    // The button exists only in some states of the page. Without it, or without the user's address
    // record, there is no tip.
    const shareButton = this.shareEvent()?.nativeElement as HTMLElement | undefined;
    const { address } = this.view.currentUser();
    if (!shareButton?.isConnected || !address) return;

    // The tip service expects an event to find its place on the screen. There was no tap, so an
    // object with just the target takes its place.
    const anchor = { target: shareButton } as unknown as Event;
    await this.tips.check('publishEvent', anchor, address.createdTimestamp, this.view.isManager());
  }

  /**
   * Reverts what entering has set, and closes a popover that is still open, since Ionic draws it
   * above the pages and it would remain over the next one.
   */
  async ionViewWillLeave(): Promise<void> {
    this.isInView.set(false);
    void this.keyboard.showAccessoryBar(false);
    await this.statusBar.setBrandContrast();
    const openMenu = await this.popovers.getTop();
    await openMenu?.dismiss();
  }

  private async storeRegistrationAnswers(playerIds: number[]): Promise<void> {
    // Loaded on demand, so that the code for registrations is fetched just for those who look
    // after players.
    const loadService = () => import('@app/registration/data/club-registration-options.service');
    // Without a network, the code of the service may not load. Then it couldn't load the answers either.
    const module = await loadService().catch(() => undefined);
    if (module) {
      // The class is known only after the import, so the service can't be injected in a field like
      // the others.
      await this.injector.get(module.ClubRegistrationOptionsService).preloadAnswers(playerIds);
    }
  }

  /**
   * Anything other than 'teamsheet' leads to the details, including a missing value.
   */
  protected segmentChanged(section: unknown): void {
    this.section.set(section === 'teamsheet' ? 'teamsheet' : 'details');
  }

  /**
   * Serves the pull gesture as well as the comparison with a league's platform, which has no
   * refresher to pass.
   */
  async doRefresh(refresher?: RefresherCustomEvent): Promise<void> {
    this.products.reload();
    this.tickets()?.reload();
    // Waits for the event unless the device is offline. The answer 'waits' leads to a toast that
    // says the event isn't synced.
    const result = await resultUnlessOffline(this.reloadEvent(), () => this.loader.isConnected());
    if (result === 'waits') {
      void this.toasts.presentToast('events.notSynced');
    }
    // Ends the animation of the pull gesture. It comes after the wait, so the spinner shows for as
    // long as the event is loading.
    await refresher?.target.complete();
    this.checkInVisits.update((count) => count + 1);
  }

  private async reloadEvent(): Promise<void> {
    const eventFixtureId = this.view.event()?.eventFixtureId;
    // The view is loaded again just if an event comes back. Without an id or an answer, the page
    // keeps what it shows.
    const event = eventFixtureId && (await this.events.getEventFixture(eventFixtureId));
    if (event) {
      await this.view.tapToLoad.run(true);
    }
  }

  protected async eventOptions(event: EventFixture, tap: Event): Promise<void> {
    const choice = await this.actions.chooseOption(event, tap);
    // Maps each option to its work, and nothing runs until one is chosen. Both league platforms
    // use the same comparison, forced because the person asked for it.
    const handlers: Partial<Record<EventOption, () => Promise<unknown>>> = {
      editEvent: () => this.editEvent(event),
      duplicate: () => this.actions.editEvent(event, true),
      manageEvent: () => this.manageEvent(),
      message: () => this.actions.messageInvited(event),
      vimbly: () => this.actions.doVimbly(event),
      playCricket: () => this.checkPlatform(event, true),
      fullTime: () => this.checkPlatform(event, true),
    };
    if (choice) {
      // The map doesn't have to cover all options. One without an entry does nothing here.
      await handlers[choice]?.();
    }
  }

  private async editEvent(event: EventFixture): Promise<void> {
    // Goes out of view first, so that deleting the event in the editor leads straight back without
    // the toast. If the event still exists, the page counts as in view again, which also lets the
    // effects catch up.
    this.isInView.set(false);
    await this.actions.editEvent(event);
    if (this.view.isDeleted()) {
      await this.onCancel();
    } else {
      this.isInView.set(true);
    }
  }

  /** Compares the match with its league's platform. Without `force`, only if that is due. */
  private checkPlatform(event: EventFixture, force = false): Promise<void> {
    // Hands over the signals themselves instead of their values, so the service can read the
    // current rights and change the state of the check. The callback lets it reload this page.
    const page = {
      isManager: this.view.isManager,
      checkedPlatform: this.actions.checkedPlatform,
      doRefresh: () => this.doRefresh(),
    };
    const club = this.view.currentClub();
    const user = this.view.currentUser();
    const noRefresh = false;
    return this.leagues.checkPlatform(page, event, club, user, noRefresh, force);
  }

  /** Opens the page with the invited people, their answers and the team. */
  protected async manageEvent(): Promise<void> {
    const eventFixtureId = this.view.eventFixtureId();
    // The stack is tested before the modal, because a stack can itself lie in a modal. Pushing
    // onto it then avoids a second modal on top.
    if (this.stack) {
      await this.stack.push(await manageEventPage(), { eventFixtureId });
      return;
    }
    if (this.isInModal) {
      await this.modals.open(manageEventPage, { eventFixtureId }, { ...sidePanel, backdropDismiss: false });
      return;
    }

    const { url } = this.router;
    // Matches '/app/events/open/5' and '/app/club/s/events/open-md/5'. In these, '/open' is
    // replaced by '/details' and the rest is kept, so the second becomes
    // '/app/club/s/events/details-md/5' with its query, if it has one.
    const isInCalendarOrTab = /^\/app\/(\w+\/s\/)?events\//.test(url);
    if (isInCalendarOrTab) {
      // Stay beside the calendar of the section or member, or on the tab of the phone in which the event was opened.
      await this.navigation.navigateForward(url.replace(/\/open(?=(-md)?\/)/, '/details'));
    } else {
      // Reached from an address outside the calendar and the tabs. The suffix picks the route for
      // wide screens.
      const suffix = this.isMobile ? '' : '-md';
      await this.navigation.navigateForward(`${manageEventPath}${suffix}/${eventFixtureId}`);
    }
  }

  protected async markAttendance({ eventFixtureId, eventType }: EventFixture): Promise<void> {
    const isFixture = eventType === 'Fixture';
    await this.modals.open(attendanceRegister, { eventFixtureId, isFixture }, sidePanel);
  }

  /** Shows who has checked in at the venue. */
  protected async reviewCheckIns({ eventFixtureId }: EventFixture): Promise<void> {
    await this.navigation.navigateForward(`/app/manage/kestro/${eventFixtureId}`);
  }

  protected async editResult(event: EventFixture): Promise<void> {
    // Binds the event, so the form just has to supply the new result and the one before it.
    const save = (result: MatchResult, before: MatchResult) => this.actions.saveResult(event, result, before);
    await this.modals.open(matchResultForm, { event, save }, sidePanel);
  }

  protected async editCancelledMessage(event: EventFixture): Promise<void> {
    const cancelledMessage = await this.alerts.prompt(
      `events.editEvent.cancel${event.eventType}`,
      undefined,
      {
        type: 'textarea',
        value: event.responseOptions?.cancelledMessage ?? '',
        placeholder: 'event.cancellation.placeholder',
        attributes: { maxlength: 75 },
      },
      'event.cancellation.update',
      { cancelText: 'Back', backdropDismiss: false },
    );
    // Undefined and an empty text differ: the first ends without a word, while the second shows a
    // warning. In both cases the stored message stays.
    if (cancelledMessage === undefined) return;

    if (cancelledMessage) {
      await this.actions.saveCancelledMessage(event, cancelledMessage);
    } else {
      void this.alerts.showMessage('event.cancellation.warning', 'event.cancellation.blank', 'OK');
    }
  }

  protected async explainLimitManagers(tap: Event): Promise<void> {
    await this.moreInfo.moreInfo(tap, {
      heading: this.language.text('event.limited.title'),
      message: this.language.text('event.limited.text'),
    });
  }

  protected openWebsite(website: string): Promise<void> {
    const hasProtocol = /^[a-z]+:/i.test(website);
    return this.browser.openUrl(hasProtocol ? website : `https://${website}`);
  }

  protected openTable(flId: string, competition: Competition | undefined): Promise<void> {
    return this.competitions.openTable(flId, competition);
  }

  /**
   * Goes back by the nearest way: a step in the stack, then closing the modal, then the place
   * named in the URL, and last the calendar. A stack at its first page can't go back, so the next
   * cases apply to it.
   */
  protected async onCancel(): Promise<void> {
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
      return;
    }
    if (this.isInModal) return this.close();

    // A team takes precedence if the URL names both. An id of 0 means that the URL names none.
    const { team, chat } = this.originIds();
    if (team) {
      await this.navigation.navigateBack(`/app/club/team/${team}`);
    } else if (chat) {
      await this.navigation.navigateBack(`/app/chats/${this.isMobile ? 'open' : 'open-md'}/${chat}`);
    } else {
      await this.returnToCalendar();
    }
  }

  private async returnToCalendar(): Promise<void> {
    const currentUrl = this.router.url;
    if (this.isMobile) {
      // A failing pop is ignored, because the comparison of addresses below finds out whether it
      // led anywhere.
      await this.navigation.pop().catch(() => undefined);
    }
    // Without a page to return to, for example after opening the event from a link, the address is
    // unchanged and a path has to be worked out.
    const hasGoneBack = this.router.url !== currentUrl;
    if (hasGoneBack) return;

    // The first match wins: '/app/club/s/events/open/5' leads to '/app/club', and
    // '/app/events/open-md/5' to '/app/events'. An address that fits neither pattern leads to the
    // general calendar.
    const tabPath = /^\/app\/\w+(?=\/s\/)/.exec(currentUrl)?.[0];
    await this.navigation.navigateBack(tabPath ?? calendarPathBeside(currentUrl) ?? '/app/events');
  }
}

/** The path of the calendar beside which an event is open. */
const calendarPathBeside = (url: string) => /^(.+)\/open-md\//.exec(url)?.[1];

const isPass = ({ stripeProductTypeId }: Product) => stripeProductTypeId === ProductType.Pass;

/**
 * An id of 0 means that the team isn't archived, and so does a missing one, since comparing
 * undefined with 0 gives false.
 */
const isArchived = ({ archiveSeasonId }: ContactLabel) => archiveSeasonId > 0;

/** Reads an id from the page's URL, which may contain anything. */
function parseId(text: string | null): number {
  // Accepts digits alone, so '42' gives 42, while '-3', '1.5', an empty text and null give 0.
  // Callers treat 0 as no id.
  const isId = !!text && /^\d+$/.test(text);
  return isId ? Number(text) : 0;
}
