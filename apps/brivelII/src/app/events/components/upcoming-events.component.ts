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
import { openEvent, upcomingEventsPage } from '../events.screens';
import { EventItemComponent } from './event-item.component';

/** So many stand there at once; a button shows the rest. */
const SHOWN = 4;
/** So many fit into a phone's window. */
const AT_FIRST = 3;
/** Who runs a club has all its events in the calendar. */
const LOOKED_INTO = 30;
const WEEK = 7 * DAY_MS;
const isSample = ({ locationAddress }: EventFixture) => isDemoVenue(locationAddress);

/** The next events of the person and their children, to answer in place. With `clubEvents`, a team's as slides. */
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

  /** Of a team's page: its events of the coming weeks, in place of the person's own. */
  readonly clubEvents = input<EventFixture[]>();
  readonly daysAhead = input<number>();
  readonly noCap = input(false, { transform: booleanAttribute });
  /** The chat on which the strip stands. An opened event leads back there. */
  readonly inChatId = input<number>();
  /** The team on whose page it stands: then it holds only events of that team. */
  readonly contactLabelId = input<number>();
  /** The events are there. */
  readonly ready = output<boolean>();

  private readonly resolution = inject(ResolutionService);
  protected readonly isLarge = this.resolution.isLarge;
  private readonly slider = viewChild<ElementRef<HTMLElement>>('slider');
  private readonly all = toSignal(this.events.comingEvents);
  private readonly basics = inject(ClubBasicsService);
  /** False for what couldn't be loaded. */
  private readonly knowsLabels = toSignal(this.basics.labels);
  private readonly knowsFamily = toSignal(this.basics.family);
  private readonly lacksEvents = toSignal(this.events.hasFailed);
  private readonly hasFailed = computed(
    () => this.knowsLabels() === false || this.knowsFamily() === false || !!this.lacksEvents(),
  );
  protected readonly near = NEAR;
  protected readonly expanded = signal(false);
  /** The slides that stand whole in sight, on a phone one. */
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
    // A team's page is about its own people.
    const always = team ? [] : this.eventUtils.membersOf(me, club);
    const clock = { today: this.today(), now: this.dates.now() };
    return upcoming(shown, clock, { me, always }, answersFor, this.daysAhead());
  });
  /** A child may play as a guest of another team, which only the list of who is invited tells. */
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
  /** Whose next days are free, where others of the family have events. */
  protected readonly free = computed(() => {
    const { near = [], family = [] } = this.upcoming() ?? {};
    const isBusy = ({ userAccountId }: { userAccountId: number }) =>
      near.some(({ people }) => people.some(({ person }) => person.userAccountId === userAccountId));
    const free = near.length && !this.isPartial() ? family.filter((person) => !isBusy(person)) : [];
    return new Intl.ListFormat(this.language.locale()).format(free.map(({ firstName }) => firstName));
  });
  /** There is nothing to show, and what could say that there is none didn't come. */
  protected readonly isUnknown = computed(
    () => this.hasFailed() && !this.shown().length && (!!this.all() || !!this.lacksEvents()),
  );
  /** Until it is known who somebody is here, and their children, only events for everybody are theirs. */
  protected readonly isPartial = computed(() => this.knowsFamily() === false);
  protected readonly isLoading = computed(() => !this.clubEvents() && !this.upcoming());
  /** On its first days whoever may plan in a club is asked for the first event. */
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
  /** Who runs a club plans events in which neither they nor their children take part. */
  protected readonly ofOthers = computed(() => this.soon().length);
  /** The head of a section takes no part in the events of its teams. On its page only these count. */
  protected readonly ofManaged = computed(() => {
    const managed = managerLabelIds(this.eventRights.currentUser().addressLabels);
    const labels = labelsById(this.eventRights.allLabels() ?? []);
    const page = this.contactLabelId();
    const isHere = (teams: number[]) => !page || managesAnyLabel(new Set([page]), teams, labels);
    return this.soon().filter(
      ({ contactLabelIds: teams }) => managesAnyLabel(managed, teams, labels) && isHere(teams),
    ).length;
  });

  /** Who runs a club may be on none of its teams. */
  protected readonly isOnTeam = computed(() => {
    this.eventRights.members();
    const me = this.eventRights.currentUser();
    const children = relativeIds(me.dependants, this.currentClub().addressBookId);
    const family = [me, ...children.flatMap((id) => this.addressBook.getContactSync(id) ?? [])];
    return hasTeam(family, this.eventRights.allLabels() ?? []);
  });

  /** What waits for an answer stands on a card of its own; what is settled is joined to its neighbours. */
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
  /** What lies below a phone's window is drawn after what the person sees. */
  protected readonly isWhole = renderedSignal(() => !this.isLoading());
  /** On home others stand below, which come into sight once they can stay where they are. */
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

  /** Two trainings on one evening are told apart by their teams. */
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

      // What changes on one of them leaves the row where the person has moved it.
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
      firstView.show();
      // It may not be among the first.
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
  /** On a phone an event opens beside the tab on which the strip stands. */
  protected get path(): string {
    const tab = /^\/app\/(?!events|club\/)\w+/.exec(this.router.url)?.[0];
    return tab && this.resolution.isMobileResolution && !this.query() ? `${tab}/s/events/open` : openEvent;
  }

  protected addEvent(): Promise<void> {
    return this.adding.addEvent();
  }

  /** A slide at the side comes to the middle first. */
  protected show(index: number): void {
    if (!this.isInSight(index)) {
      this.slideTo(index);
    }
  }

  protected isInSight(index: number): boolean {
    const { first, last } = this.inSight();
    return index >= first && index <= last;
  }

  /** Whether somebody of the family comes, once all of them have answered or were picked. */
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

  /** Only the row moves: the page stays where the person reads it. */
  protected slideTo(index: number, behavior: ScrollBehavior = 'smooth'): void {
    const slider = this.slider()?.nativeElement;
    const slide = slider?.children[index];
    if (slide) {
      slider.scrollBy({ left: middleOf(slide) - middleOf(slider), behavior });
    }
  }

  /** Another club was chosen by one of its events. */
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
