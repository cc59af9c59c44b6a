import {
  afterRenderEffect,
  booleanAttribute,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router, RouterLink } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { ClubService } from '@app/session/data/club.service';
import { EventDateIconComponent } from '@app/shared/components/event-date-icon.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ChangeClubService } from '@app/shared/data/change-club.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { watchFullyVisible } from '@app/shared/fully-visible';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { GetInitialsPipe } from '@app/shared/pipes/get-initials.pipe';
import { renderedSignal } from '@app/shared/rendered-signal';
import { currentResponse, eventStart, isExistingEvent, isSelected } from '@common/events';
import { labelsById, managerLabelIds, managesAnyLabel, relativeIds } from '@common/members';
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { AddEditEventService } from '../data/add-edit-event.service';
import { LATER_DAYS, NEAR_DAYS } from '../data/calendar-range';
import { isDemoVenue } from '../data/demo-fixture';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { eventSlides, type FamilyEvent, isAnyoneInTeam, upcomingFamilyEvents } from '../data/upcoming';
import { openEventPath, upcomingEventsPage } from '../events.screens';
import { EventItemComponent } from './event-item.component';

/** The number of events that are shown at first. A button shows the others. */
const MAX_COLLAPSED_EVENTS = 4;
/** The number of events that fit on the screen of a phone. */
const EVENTS_ON_FIRST_SCREEN = 3;
/**
 * The maximum number of events whose invited people are loaded. Administrators have all events of the club in their
 * calendar.
 */
const MAX_CHECKED_EVENTS = 30;
const WEEK_MS = 7 * DAY_MS;
const isDemoEvent = ({ locationAddress }: EventFixture) => isDemoVenue(locationAddress);

/**
 * The next events of the signed-in person and their children, with buttons to answer. With `clubEvents`, it shows the
 * events of a team as slides instead.
 */
@Component({
  selector: 'app-upcoming-events',
  imports: [
    ionic,
    DateTimePipe,
    EventDateIconComponent,
    EventItemComponent,
    GetInitialsPipe,
    NotLoadedComponent,
    RouterLink,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './upcoming-events.component.html',
  styleUrl: './upcoming-events.component.css',
  host: { '[class.filling]': 'isStillGrowing()' },
})
export class UpcomingEventsComponent {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly adding = inject(AddEditEventService);
  private readonly language = inject(LanguageService);
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly modals = inject(ModalService);
  private readonly router = inject(Router);
  private readonly handOver = inject(ChangeClubService);
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });

  /** The next events of a team. If they are given, they are shown in place of the person's own events. */
  readonly clubEvents = input<EventFixture[]>();
  readonly daysAhead = input<number>();
  readonly noCap = input(false, { transform: booleanAttribute });
  /** The id of the chat in which this is shown. An event that is opened here leads back to the chat. */
  readonly inChatId = input<number>();
  /** The id of the team on whose page this is shown. Only events of this team are shown there. */
  readonly contactLabelId = input<number>();
  /** Emits when the events are loaded. */
  readonly ready = output<boolean>();

  private readonly resolution = inject(ResolutionService);
  protected readonly isLarge = this.resolution.isLarge;
  private readonly slider = viewChild<ElementRef<HTMLElement>>('slider');
  private readonly allEvents = toSignal(this.events.comingEvents);
  private readonly basics = inject(ClubBasicsService);
  /** False if the teams couldn't be loaded, and undefined while they are loading. */
  private readonly areLabelsLoaded = toSignal(this.basics.labelsLoaded);
  private readonly isFamilyLoaded = toSignal(this.basics.familyLoaded);
  private readonly haveEventsFailed = toSignal(this.events.hasFailed);
  private readonly hasFailed = computed(() => {
    const lacksLabels = this.areLabelsLoaded() === false;
    const lacksFamily = this.isFamilyLoaded() === false;
    return lacksLabels || lacksFamily || !!this.haveEventsFailed();
  });
  protected readonly defaultDaysAhead = NEAR_DAYS;
  protected readonly expanded = signal(false);
  /** The first and the last slide that are completely visible. On a phone, they are the same. */
  protected readonly visibleSlides = signal({ first: 0, last: 0 });

  private readonly today = this.dates.startOfToday;
  /**
   * Checks whether an event belongs on this page. A team's page has only the team's events, and the page of a section
   * also has those of its teams.
   */
  private readonly isOnThisPage = computed(() => {
    const pageTeamId = this.contactLabelId();
    const allLabelsById = labelsById(this.eventRights.allLabels() ?? []);
    return ({ contactLabelIds }: EventFixture) =>
      !pageTeamId || managesAnyLabel(new Set([pageTeamId]), contactLabelIds, allLabelsById);
  });
  protected readonly upcoming = computed(() => {
    const events = this.allEvents();
    const labels = this.eventRights.allLabels();
    const me = this.eventRights.currentUser();
    const club = this.currentClub();
    // Reading this signal updates the result when the club's members change.
    this.eventRights.members();
    const areLabelsLoading = !labels && this.areLabelsLoaded() !== false;
    const isFamilyLoading = this.isFamilyLoaded() === undefined;
    if (!events || areLabelsLoading || isFamilyLoading) return undefined;

    const isOnThisPage = this.isOnThisPage();
    const existingEvents = events.filter((event) => isExistingEvent(event) && isOnThisPage(event));
    const publishedEvents = this.eventUtils.filterDraftEvents(existingEvents, me);
    const findInvitedFamily = (event: EventFixture) =>
      this.eventUtils.buildAvailabilityViews(event, me, club, labels);
    // On a team's page, list only those family members who have an event there.
    const alwaysListed = this.contactLabelId() ? [] : this.eventUtils.activeFamilyMembers(me, club);
    const clock = { today: this.today(), now: this.dates.now() };
    return upcomingFamilyEvents(
      publishedEvents,
      clock,
      { me, always: alwaysListed },
      findInvitedFamily,
      this.daysAhead(),
    );
  });
  /**
   * Events to which a child may be invited as a guest, without being on the team. To know this, the invited people have
   * to be loaded.
   */
  private readonly eventsToCheck = computed(() => {
    const me = this.eventRights.currentUser();
    const club = this.currentClub();
    const labels = this.eventRights.allLabels();
    const hasChildren = relativeIds(me.dependants, club.addressBookId).length > 0;
    if (!this.upcoming() || !hasChildren) return [];

    const lastDay = this.today() + LATER_DAYS * DAY_MS;
    const isComing = (event: EventFixture) =>
      eventStart(event) >= this.today() && eventStart(event) < lastDay;
    const comingEvents = (this.allEvents() ?? []).filter(
      (event) => isExistingEvent(event) && isComing(event),
    );
    const isForNobody = (event: EventFixture) =>
      this.eventUtils.buildAvailabilityViews(event, me, club, labels).length === 0;
    return comingEvents
      .slice(0, MAX_CHECKED_EVENTS)
      .filter((event) => !event.eventUsersData && isForNobody(event));
  });
  /** The names of family members who have no events in the next days, although others have. */
  protected readonly namesWithoutEvents = computed(() => {
    const { nearEvents: nextEvents = [], family = [] } = this.upcoming() ?? {};
    const canCompare = nextEvents.length > 0 && !this.isFamilyMissing();
    if (!canCompare) return '';

    const invitedPeople = nextEvents.flatMap(({ people }) => people.map(({ person }) => person));
    const invitedIds = new Set(invitedPeople.map(({ userAccountId }) => userAccountId));
    const freePeople = family.filter(({ userAccountId }) => !invitedIds.has(userAccountId));
    const firstNames = freePeople.map(({ firstName }) => firstName);
    return new Intl.ListFormat(this.language.locale()).format(firstNames);
  });
  /** Whether to show an error, because there are no events and something couldn't be loaded. */
  protected readonly showsLoadingError = computed(() => {
    const hasFinishedLoading = !!this.allEvents() || !!this.haveEventsFailed();
    return this.hasFailed() && hasFinishedLoading && !this.shownEvents().length;
  });
  /** Whether the person's teams and children couldn't be loaded. Then only events for everybody are found. */
  protected readonly isFamilyMissing = computed(() => this.isFamilyLoaded() === false);
  protected readonly isLoading = computed(() => !this.clubEvents() && !this.upcoming());
  /** Whether to suggest creating the first event, to managers of a new club. */
  protected readonly isNewClub = computed(() => {
    const isKnown = !this.isLoading() && !this.hasFailed();
    if (!isKnown || !this.eventRights.isManager()) return false;

    const isClubNew = Date.now() - this.currentClub().createdDateTimestamp < WEEK_MS;
    const isOwnEvent = (event: EventFixture) => isExistingEvent(event) && !isDemoEvent(event);
    const hasOwnEvents = !!this.allEvents()?.some(isOwnEvent);
    return isClubNew && !hasOwnEvents;
  });
  private readonly soonEvents = computed(() => {
    const end = this.today() + (this.daysAhead() ?? NEAR_DAYS) * DAY_MS;
    const isSoon = (event: EventFixture) => eventStart(event) >= this.today() && eventStart(event) < end;
    const events = this.allEvents() ?? [];
    return events.filter(
      (event) =>
        isExistingEvent(event) && isSoon(event) && !isDemoEvent(event) && !this.eventUtils.hasEnded(event),
    );
  });
  /**
   * The number of all events in the next days. It is only shown if none of them is for the person or their children.
   */
  protected readonly soonEventCount = computed(() => this.soonEvents().length);
  /**
   * The number of events in the next days that belong to teams of which the person is a manager. On a team's page, only
   * events of that team count.
   */
  protected readonly managedEventCount = computed(() => {
    const managedIds = managerLabelIds(this.eventRights.currentUser().addressLabels);
    const allLabelsById = labelsById(this.eventRights.allLabels() ?? []);
    const isManaged = ({ contactLabelIds }: EventFixture) =>
      managesAnyLabel(managedIds, contactLabelIds, allLabelsById);
    return this.soonEvents().filter(this.isOnThisPage()).filter(isManaged).length;
  });

  /** Whether the person or one of their children is on a team. */
  protected readonly isOnTeam = computed(() => {
    // Reading this signal updates the result when the club's members change.
    this.eventRights.members();
    const me = this.eventRights.currentUser();
    const childIds = relativeIds(me.dependants, this.currentClub().addressBookId);
    const children = childIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    return isAnyoneInTeam([me, ...children], this.eventRights.allLabels() ?? []);
  });

  /**
   * The next events. Each event that needs an answer has a card of its own. Other events are joined to their
   * neighbours.
   */
  protected readonly shownEvents = computed(() => {
    const nextEvents = this.upcoming()?.nearEvents ?? [];
    const showsAll = this.expanded() || this.noCap();
    const entries = showsAll ? nextEvents : nextEvents.slice(0, MAX_COLLAPSED_EVENTS);
    const joinsNext = (index: number) => !!entries[index]?.isSettled && !!entries[index + 1]?.isSettled;
    return entries.map((entry, index) => ({
      ...entry,
      joinsPrevious: joinsNext(index - 1),
      joinsNext: joinsNext(index),
    }));
  });
  /**
   * False while only the first events are drawn. The others follow a moment later, so that the first ones appear
   * sooner.
   */
  protected readonly isFullyRendered = renderedSignal(() => !this.isLoading());
  /**
   * Whether events are still being added on home. The content below them is hidden until then, because it would move.
   */
  protected readonly isStillGrowing = computed(() => {
    const isOnHome = !this.clubEvents() && !this.contactLabelId() && !this.inChatId();
    return isOnHome && !this.isFullyRendered() && !this.showsLoadingError();
  });
  protected readonly cards = computed(() => {
    const events = this.shownEvents();
    return this.isFullyRendered() ? events : events.slice(0, EVENTS_ON_FIRST_SCREEN);
  });
  protected readonly hiddenEventCount = computed(() => {
    if (this.expanded() || this.noCap()) return 0;

    const eventCount = this.upcoming()?.nearEvents.length ?? 0;
    return Math.max(0, eventCount - MAX_COLLAPSED_EVENTS);
  });

  protected readonly slides = computed(() => {
    const existingEvents = (this.clubEvents() ?? []).filter(isExistingEvent);
    return eventSlides(existingEvents, this.today());
  });
  protected readonly title = computed(() => {
    const { slides, first } = this.slides();
    const firstDate = slides[first]?.startDate ?? 0;
    const areAllOver = slides.length > 0 && firstDate < this.today();
    return areAllOver ? 'event.recentEvents' : 'event.upcomingEvents';
  });

  /** The teams to name beside later events, to distinguish two trainings on the same evening. */
  protected readonly teams = computed(() => {
    const laterEvents = this.upcoming()?.laterEvents ?? [];
    const teamIds = new Set(laterEvents.map(({ event }) => event.contactLabelIds[0]));
    const hasSeveralTeams = teamIds.size > 1;
    if (!hasSeveralTeams) return [];

    const labels = this.eventRights.allLabels() ?? [];
    return labels.filter(({ contactLabelId }) => teamIds.has(contactLabelId));
  });

  protected readonly familyAnswerIcons = {
    yes: 'checkmark-circle',
    maybe: 'help-circle-outline',
    no: 'close-circle-outline',
  } as const;

  constructor() {
    effect(() => this.ready.emit(!this.isLoading()));
    this.scrollToFirstSlide();
    this.reportFirstPage();
    effect(() => {
      for (const { eventFixtureId } of this.eventsToCheck()) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
  }

  private scrollToFirstSlide(): void {
    let previousSlider: HTMLElement | undefined;
    let previousSlideIds = '';
    afterRenderEffect((onCleanup) => {
      const { slides, first } = this.slides();
      const slider = this.slider()?.nativeElement;
      if (!slider) return;

      // Scroll only if there are other slides than before. Otherwise the row stays where the person has scrolled it.
      const slideIds = [first, ...slides.map(({ eventFixtureId }) => eventFixtureId)].join();
      if (slider !== previousSlider || slideIds !== previousSlideIds) {
        this.slideTo(first, 'instant');
      }
      previousSlider = slider;
      previousSlideIds = slideIds;
      const stopWatching = watchFullyVisible(slider, (firstVisible, lastVisible) =>
        this.visibleSlides.set({ first: firstVisible, last: lastVisible }),
      );
      onCleanup(stopWatching);
    });
  }

  /** Once the events are loaded, reports that the app's first page is ready. */
  private reportFirstPage(): void {
    const firstView = inject(FirstViewService);
    effect(() => {
      if (this.isLoading()) return;

      firstView.reportFirstPageReady();
      // Reading this signal runs the effect again when more events are loaded. The event to open may be among them.
      this.allEvents();
      untracked(() => void this.openEventAfterClubChange());
    });
  }

  protected readonly queryParams = computed(() => {
    const fromChat = this.inChatId();
    const fromTeam = this.contactLabelId();
    if (fromChat) return { fromChat };
    return fromTeam ? { fromTeam } : undefined;
  });
  /** The path at which events open. On a phone, this is in the current tab. */
  protected get eventPath(): string {
    const currentTab = /^\/app\/(?!events|club\/)\w+/.exec(this.router.url)?.[0];
    const opensInTab = !!currentTab && this.resolution.isMobileResolution && !this.queryParams();
    return opensInTab ? `${currentTab}/s/events/open` : openEventPath;
  }

  protected addEvent(): Promise<void> {
    return this.adding.addEvent();
  }

  /** Moves a slide into view if it isn't completely visible. */
  protected showSlide(index: number): void {
    if (!this.isSlideVisible(index)) {
      this.slideTo(index);
    }
  }

  protected isSlideVisible(index: number): boolean {
    const { first, last } = this.visibleSlides();
    return index >= first && index <= last;
  }

  /** The common answer of a family: "maybe" until everybody has answered, and then "yes" if anybody is coming. */
  protected familyAnswer({ people }: FamilyEvent): 'yes' | 'no' | 'maybe' {
    const answers = people.map(({ place }) => (isSelected(place) ? 'Yes' : currentResponse(place)));
    const hasEverybodyAnswered = answers.every(Boolean);
    if (!hasEverybodyAnswered) return 'maybe';
    if (answers.includes('Yes')) return 'yes';
    return answers.includes('Maybe') ? 'maybe' : 'no';
  }

  protected teamOf({ event }: FamilyEvent): ContactLabel | undefined {
    return this.teams().find(({ contactLabelId }) => contactLabelId === event.contactLabelIds[0]);
  }

  protected reload(): void {
    this.basics.retry.next();
    void this.events.wsEventFixtures();
  }

  protected async upcomingEventsModal(userAccountId: number): Promise<void> {
    await this.modals.open(upcomingEventsPage, { selection: userAccountId }, sidePanel);
  }

  /** Scrolls a slide into the middle. The page itself doesn't move. */
  protected slideTo(index: number, behavior: ScrollBehavior = 'smooth'): void {
    const slider = this.slider()?.nativeElement;
    const slide = slider?.children[index];
    if (slide) {
      const distance = horizontalCentre(slide) - horizontalCentre(slider);
      slider.scrollBy({ left: distance, behavior });
    }
  }

  /** Opens the event for which the person has just changed to another club. */
  private async openEventAfterClubChange(): Promise<void> {
    const requestedId = this.handOver.switchClubEventID;
    const isRequested = requestedId > 0;
    const isLoaded = this.events.events.some(({ eventFixtureId }) => eventFixtureId === requestedId);
    if (!isRequested || !isLoaded) return;

    this.handOver.switchClubEventID = 0;
    await this.router.navigateByUrl(`${this.eventPath}/${requestedId}`);
  }
}

function horizontalCentre(element: Element): number {
  const { left, width } = element.getBoundingClientRect();
  return left + width / 2;
}
