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
import { isDemoVenue } from '../data/demo-fixture';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { LATER, NEAR } from '../data/reach';
import { type FamilyEvent, hasTeam, slidesOf, upcoming } from '../data/upcoming';
import { openEventPath, upcomingEventsPage } from '../events.screens';
import { EventItemComponent } from './event-item.component';

/** The number of events that are shown at first. A button shows the others. */
const SHOWN = 4;
/** The number of events that fit into a phone's window. */
const AT_FIRST = 3;
/**
 * The maximum number of events whose invited people are loaded. People who run a club have all its events in their
 * calendar.
 */
const LOOKED_INTO = 30;
const WEEK = 7 * DAY_MS;
const isSample = ({ locationAddress }: EventFixture) => isDemoVenue(locationAddress);

/**
 * The next events of the person and their children, where they can answer at once. With `clubEvents`, it shows the
 * events of a team as slides.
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
  host: { '[class.filling]': 'isFilling()' },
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

  /** The events of a team in the next weeks, for its page. They are shown in place of the person's own. */
  readonly clubEvents = input<EventFixture[]>();
  readonly daysAhead = input<number>();
  readonly noCap = input(false, { transform: booleanAttribute });
  /** The id of the chat that contains the strip. An opened event leads back to it. */
  readonly inChatId = input<number>();
  /** The id of the team whose page contains the strip, which then shows only that team's events. */
  readonly contactLabelId = input<number>();
  /** Emits when the events are loaded. */
  readonly ready = output<boolean>();

  private readonly resolution = inject(ResolutionService);
  protected readonly isLarge = this.resolution.isLarge;
  private readonly slider = viewChild<ElementRef<HTMLElement>>('slider');
  private readonly all = toSignal(this.events.comingEvents);
  private readonly basics = inject(ClubBasicsService);
  /** Each of these signals is false if its data couldn't be loaded. */
  private readonly knowsLabels = toSignal(this.basics.labelsLoaded);
  private readonly knowsFamily = toSignal(this.basics.familyLoaded);
  private readonly lacksEvents = toSignal(this.events.hasFailed);
  private readonly hasFailed = computed(
    () => this.knowsLabels() === false || this.knowsFamily() === false || !!this.lacksEvents(),
  );
  protected readonly near = NEAR;
  protected readonly expanded = signal(false);
  /** The first and the last slide that are completely visible. On a phone, they are the same. */
  protected readonly inSight = signal({ first: 0, last: 0 });

  private readonly today = this.dates.startOfToday;
  protected readonly upcoming = computed(() => {
    const [events, labels, me, club] = [
      this.all(),
      this.eventRights.allLabels(),
      this.eventRights.currentUser(),
      this.currentClub(),
    ];
    this.eventRights.members();
    const isEarly = this.knowsFamily() === undefined || (!labels && this.knowsLabels() !== false);
    if (!events || isEarly) return undefined;

    const team = this.contactLabelId();
    const live = events.filter(
      (event) => isExistingEvent(event) && (!team || event.contactLabelIds.includes(team)),
    );
    const shown = this.eventUtils.filterDraftEvents(live, me);
    const answersFor = (event: EventFixture) =>
      this.eventUtils.buildAvailabilityViews(event, me, club, labels);
    // A team's page only names people with events there.
    const always = team ? [] : this.eventUtils.activeFamilyMembers(me, club);
    const clock = { today: this.today(), now: this.dates.now() };
    return upcoming(shown, clock, { me, always }, answersFor, this.daysAhead());
  });
  /** Events to which a child may be invited as a guest from another team. Only the list of invited people can tell. */
  private readonly unclear = computed(() => {
    const [me, club] = [this.eventRights.currentUser(), this.currentClub()];
    const labels = this.eventRights.allLabels();
    if (!this.upcoming() || !relativeIds(me.dependants, club.addressBookId).length) return [];
    const coming = (this.all() ?? []).filter(
      (event) =>
        isExistingEvent(event) &&
        eventStart(event) >= this.today() &&
        eventStart(event) < this.today() + LATER * DAY_MS,
    );
    return coming
      .slice(0, LOOKED_INTO)
      .filter(
        (event) =>
          !event.eventUsersData && !this.eventUtils.buildAvailabilityViews(event, me, club, labels).length,
      );
  });
  /** The names of family members who have no events in the next days, although others have. */
  protected readonly free = computed(() => {
    const { near = [], family = [] } = this.upcoming() ?? {};
    const isBusy = ({ userAccountId }: { userAccountId: number }) =>
      near.some(({ people }) => people.some(({ person }) => person.userAccountId === userAccountId));
    const free = near.length && !this.isPartial() ? family.filter((person) => !isBusy(person)) : [];
    return new Intl.ListFormat(this.language.locale()).format(free.map(({ firstName }) => firstName));
  });
  /** Whether there is nothing to show because something couldn't be loaded. */
  protected readonly isUnknown = computed(
    () => this.hasFailed() && !this.shown().length && (!!this.all() || !!this.lacksEvents()),
  );
  /** Whether the person's teams and children couldn't be loaded. Then only events for everybody are found. */
  protected readonly isPartial = computed(() => this.knowsFamily() === false);
  protected readonly isLoading = computed(() => !this.clubEvents() && !this.upcoming());
  /** Whether to suggest creating the first event, to managers of a new club. */
  protected readonly isNewClub = computed(
    () =>
      !this.isLoading() &&
      !this.hasFailed() &&
      this.eventRights.isManager() &&
      Date.now() - this.currentClub().createdDateTimestamp < WEEK &&
      !this.upcoming()?.near.some(({ event }) => !isSample(event)) &&
      !this.ofOthers(),
  );
  private readonly soon = computed(() => {
    const until = this.today() + (this.daysAhead() ?? NEAR) * DAY_MS;
    const isSoon = (event: EventFixture) => eventStart(event) >= this.today() && eventStart(event) < until;
    return (this.all() ?? []).filter(
      (event) =>
        isExistingEvent(event) && isSoon(event) && !isSample(event) && !this.eventUtils.hasEnded(event),
    );
  });
  /**
   * The number of upcoming events in which nobody in the family takes part. People who run a club plan many of these.
   */
  protected readonly ofOthers = computed(() => this.soon().length);
  /**
   * The number of these events that belong to the person's teams, because managers of a section don't take part in its
   * events. On a team's page, only the events of that team count.
   */
  protected readonly ofManaged = computed(() => {
    const managed = managerLabelIds(this.eventRights.currentUser().addressLabels);
    const labels = labelsById(this.eventRights.allLabels() ?? []);
    const page = this.contactLabelId();
    const isHere = (teams: number[]) => !page || managesAnyLabel(new Set([page]), teams, labels);
    return this.soon().filter(
      ({ contactLabelIds: teams }) => managesAnyLabel(managed, teams, labels) && isHere(teams),
    ).length;
  });

  /** Whether anybody in the family is on a team. People who run a club may be on none. */
  protected readonly isOnTeam = computed(() => {
    this.eventRights.members();
    const me = this.eventRights.currentUser();
    const children = relativeIds(me.dependants, this.currentClub().addressBookId);
    const family = [me, ...children.flatMap((id) => this.addressBook.getContactSync(id) ?? [])];
    return hasTeam(family, this.eventRights.allLabels() ?? []);
  });

  /** Events that need an answer have a card of their own. The others are joined to their neighbours. */
  protected readonly shown = computed(() => {
    const near = this.upcoming()?.near ?? [];
    const shown = this.expanded() || this.noCap() ? near : near.slice(0, SHOWN);
    const joins = (index: number) => !!shown[index]?.isSettled && !!shown[index + 1]?.isSettled;
    return shown.map((entry, index) => ({
      ...entry,
      joinsPrevious: index > 0 && joins(index - 1),
      joinsNext: joins(index),
    }));
  });
  /** Events below a phone's window are drawn only after the visible ones. */
  protected readonly isWhole = renderedSignal(() => !this.isLoading());
  /** Whether the content below the events has to wait, because it would still move. This only concerns home. */
  protected readonly isFilling = computed(() => {
    const isHome = !this.clubEvents() && !this.contactLabelId() && !this.inChatId();
    return isHome && !this.isWhole() && !this.isUnknown();
  });
  protected readonly cards = computed(() =>
    this.isWhole() ? this.shown() : this.shown().slice(0, AT_FIRST),
  );
  protected readonly hidden = computed(() =>
    this.expanded() || this.noCap() ? 0 : Math.max(0, (this.upcoming()?.near.length ?? 0) - SHOWN),
  );

  protected readonly slides = computed(() =>
    slidesOf((this.clubEvents() ?? []).filter(isExistingEvent), this.today()),
  );
  protected readonly title = computed(() => {
    const { slides, first } = this.slides();
    const isComing = (slides[first]?.startDate ?? 0) >= this.today();
    return isComing || !slides.length ? 'event.upcomingEvents' : 'event.recentEvents';
  });

  /** The teams to name beside later events, to distinguish two trainings on the same evening. */
  protected readonly teams = computed(() => {
    const later = this.upcoming()?.later ?? [];
    const ids = new Set(later.map(({ event }) => event.contactLabelIds[0]));
    const labels = this.eventRights.allLabels() ?? [];
    return ids.size > 1 ? labels.filter(({ contactLabelId }) => ids.has(contactLabelId)) : [];
  });

  protected readonly marks = {
    yes: 'checkmark-circle',
    maybe: 'help-circle-outline',
    no: 'close-circle-outline',
  } as const;

  constructor() {
    effect(() => this.ready.emit(!this.isLoading()));
    let placed: { slider?: HTMLElement; row?: string } = {};
    afterRenderEffect((onCleanup) => {
      const { slides, first } = this.slides();
      const slider = this.slider()?.nativeElement;
      if (!slider) return;

      // Other changes of the events leave the row where the person has scrolled it.
      const row = [first, ...slides.map(({ eventFixtureId }) => eventFixtureId)].join();
      if (slider !== placed.slider || row !== placed.row) {
        this.slideTo(first, 'instant');
      }
      placed = { slider, row };
      onCleanup(watchFullyVisible(slider, (first, last) => this.inSight.set({ first, last })));
    });
    const firstView = inject(FirstViewService);
    effect(() => {
      if (this.isLoading()) return;
      firstView.reportFirstPageReady();
      // The event to open may not be among the first.
      this.all();
      untracked(() => void this.openHandedOver());
    });
    effect(() => {
      for (const { eventFixtureId } of this.unclear()) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
  }

  protected readonly query = computed(() => {
    const [fromChat, fromTeam] = [this.inChatId(), this.contactLabelId()];
    return fromChat ? { fromChat } : fromTeam ? { fromTeam } : undefined;
  });
  /** On a phone, an event opens in the tab that contains the strip. */
  protected get path(): string {
    const tab = /^\/app\/(?!events|club\/)\w+/.exec(this.router.url)?.[0];
    return tab && this.resolution.isMobileResolution && !this.query()
      ? `${tab}/s/events/open`
      : openEventPath;
  }

  protected addEvent(): Promise<void> {
    return this.adding.addEvent();
  }

  /** Moves a slide into view if it isn't completely visible. */
  protected show(index: number): void {
    if (!this.isInSight(index)) {
      this.slideTo(index);
    }
  }

  protected isInSight(index: number): boolean {
    const { first, last } = this.inSight();
    return index >= first && index <= last;
  }

  /** "yes" if somebody in the family is coming, once all of them have answered or were selected. */
  protected answerOf({ people }: FamilyEvent): 'yes' | 'no' | 'maybe' {
    const answers = people.map(({ place }) => (isSelected(place) ? 'Yes' : currentResponse(place)));
    if (!answers.every(Boolean)) return 'maybe';
    if (answers.includes('Yes')) return 'yes';
    return answers.includes('Maybe') ? 'maybe' : 'no';
  }

  protected teamOf({ event }: FamilyEvent): ContactLabel | undefined {
    return this.teams().find(({ contactLabelId }) => contactLabelId === event.contactLabelIds[0]);
  }

  protected lookAgain(): void {
    this.basics.retry.next();
    void this.events.wsEventFixtures();
  }

  protected async upcomingEventsModal(userAccountId: number): Promise<void> {
    await this.modals.open(upcomingEventsPage, { selection: userAccountId }, sidePanel);
  }

  /** Scrolls only the row, so that the page stays in its place. */
  protected slideTo(index: number, behavior: ScrollBehavior = 'smooth'): void {
    const slider = this.slider()?.nativeElement;
    const slide = slider?.children[index];
    if (slide) {
      slider.scrollBy({ left: middleOf(slide) - middleOf(slider), behavior });
    }
  }

  /** Opens an event after the person has changed to its club. */
  private async openHandedOver(): Promise<void> {
    const id = this.handOver.switchClubEventID;
    if (id <= 0 || !this.events.events.some(({ eventFixtureId }) => eventFixtureId === id)) return;
    this.handOver.switchClubEventID = 0;
    await this.router.navigateByUrl(`${this.path}/${id}`);
  }
}

function middleOf(element: Element): number {
  const { left, width } = element.getBoundingClientRect();
  return left + width / 2;
}
