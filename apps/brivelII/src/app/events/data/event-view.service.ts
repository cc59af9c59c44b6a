import { computed, effect, inject, Service, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubService } from '@app/session/data/club.service';
import { Task } from '@app/shared/task';
import {
  calcEvContactLabels,
  calcSportCode,
  eventStart,
  isCancelled,
  isExistingEvent,
  isSelected,
} from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { isLabelManager, isWaiting, labelsById } from '@common/members';
import type { EventFixture, EventUser } from '@common/wire/events';
import { of, switchMap } from 'rxjs';
import { CompetitionsService } from './competitions.service';
import { EventElsewhereService } from './event-elsewhere.service';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import type { InviteeOptions } from './event-invitees.service';
import { EventRightsService } from './event-rights.service';
import { invitedFamilyMembers } from './invited';
import { inviteeLists } from './invitee-lists';
import { sortInvitees, type SortChoice } from './invitee-order';
import { isWithheld } from './merge-events';
import { reloadInvitedWhenMembersJoin } from './newcomers';

/** One event as its pages show it, with the reader's role in it. Each page provides its own instance. */
@Service({ autoProvided: false })
export class EventViewService {
  private readonly events = inject(EventFixtureService);
  private readonly dates = inject(DateTimeService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly competitions = inject(CompetitionsService);
  private readonly elsewhere = inject(EventElsewhereService);
  private readonly loader = inject(LoaderService);
  private readonly addressBook = inject(AddressBookService);
  private readonly isAddressBookReady = toSignal(this.addressBook.addressBookReady);
  private readonly isAddressBookComplete = toSignal(this.addressBook.full2022AddressBookReady);

  readonly eventFixtureId = signal(0);
  /** The event, if the page already has it when it opens. */
  readonly preloadedEvent = signal<EventFixture | undefined>(undefined);

  private readonly loadAttempts = signal(0);
  private readonly receivedEvent = toSignal(
    toObservable(computed(() => ({ id: this.eventFixtureId(), attempt: this.loadAttempts() }))).pipe(
      switchMap(({ id }) => (id > 0 ? this.events.getEvent(id) : of(undefined))),
    ),
  );
  /** The event that was loaded. False if it doesn't exist for this person, and undefined while it is loading. */
  private readonly loadedEvent = computed(() => {
    const event = this.receivedEvent();
    return event && isWithheld(event) ? false : event;
  });
  readonly event = computed(() => {
    const loadedEvent = this.loadedEvent();
    const preloadedEvent = this.preloadedEvent();
    const eventFixtureId = this.eventFixtureId();
    if (loadedEvent && loadedEvent.eventFixtureId === eventFixtureId) return loadedEvent;
    return preloadedEvent?.eventFixtureId === eventFixtureId ? preloadedEvent : undefined;
  });
  /** The opponent or title, and the day, for example "Tern Point, Friday 7 Jan". */
  readonly nameWithDate = computed(() => {
    const event = this.event();
    if (!event) return undefined;

    const name = event.opponent || event.title;
    const date = this.dates.dayWithYear(eventStart(event));
    return [name, date].filter(Boolean).join(', ');
  });
  /**
   * The URL of the page. If the event belongs to another club, the app opens this URL again in that club. Empty for a
   * page within another page.
   */
  readonly pageAddress = signal('');
  private readonly idNotFoundElsewhere = signal(0);
  private readonly isMissingInClub = computed(() => this.loadedEvent() === false && !this.event());
  /** Whether the event doesn't exist for this person, or couldn't be loaded. */
  readonly isMissing = computed(
    () =>
      this.isMissingInClub() && (!this.pageAddress() || this.idNotFoundElsewhere() === this.eventFixtureId()),
  );

  /** Tries again to load a missing event. */
  readonly retryLoading = () => this.loadAttempts.update((attempts) => attempts + 1);

  readonly currentUser = this.eventRights.currentUser;
  /** Whether the club has yet to accept the person, and therefore shows them no events. */
  readonly isAwaitingAcceptance = computed(() => isWaiting(this.currentUser()));
  readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /** The teams and sections of this season. */
  readonly contactLabels = toSignal(inject(ContactLabelService).currentContactLabels);
  readonly oldAndNewContactLabels = computed(() => this.eventRights.allLabels() ?? []);
  readonly eventContactLabels = computed(() => {
    const event = this.event();
    return event ? calcEvContactLabels(event, this.oldAndNewContactLabels()) : [];
  });
  readonly theSport = computed(() => calcSportCode(this.currentClub(), this.eventContactLabels()));

  /** Whether the event was deleted, perhaps by somebody else while this page is open. */
  readonly isDeleted = computed(() => {
    const event = this.event();
    return !!event && !isExistingEvent(event);
  });
  readonly isManager = computed(() => {
    const event = this.event();
    return !!event && !this.isDeleted() && this.eventRights.canManage(event);
  });
  readonly canCollectMoney = computed(() => {
    const event = this.event();
    return !!event && this.isManager() && this.eventRights.canCollectMoney(event);
  });
  /** Whether the person manages one of the event's teams. They may still not be allowed to manage this event. */
  readonly mightOfBeenManager = computed(() => {
    const event = this.event();
    const labels = labelsById(this.oldAndNewContactLabels());
    if (!event) return false;
    return isLabelManager(this.currentUser(), event.contactLabelIds, labels, event.eventType);
  });
  /** The people for whom the reader can answer: themselves and their children, if they are invited. */
  readonly availabilityViewsRequired = computed(() => {
    const event = this.event();
    if (!event) return [];

    // `buildAvailabilityViews` reads the members, so compute this again when they change.
    this.eventRights.members();
    const family = this.eventUtils.buildAvailabilityViews(
      event,
      this.currentUser(),
      this.currentClub(),
      this.oldAndNewContactLabels(),
    );
    return invitedFamilyMembers(family, event);
  });

  /** Whether to list parents who only accompany their child. Socials always list them. */
  readonly showGuardians = signal(false);
  readonly sortBy = signal<SortChoice>('statusName');

  readonly summary = computed(() => {
    const event = this.event();
    if (!event?.eventUsersData || !this.isAddressBookReady()) return undefined;

    // `checkInviteData` reads the members and teams, so compute this again when they change. The address book may be
    // complete a moment before the list of members changes.
    this.eventRights.members();
    this.isAddressBookComplete();
    this.contactLabels();

    const showGuardians = event.eventType === 'Social' || this.showGuardians();
    return this.eventUtils.checkInviteData(event, event.eventUsersData, event.addressBookId, {
      showGuardians,
    });
  });
  private readonly summaries = toObservable(this.summary);
  /** Whether the invited people are loaded with their names, which takes a few seconds after the start. */
  readonly areInvitedNamesLoaded = computed(() => {
    const summary = this.summary();
    if (!summary) return false;

    const lacksNames = summary.missing.some(({ userAccountId }) => userAccountId > 0);
    return !lacksNames || !!this.isAddressBookComplete();
  });
  private readonly inviteeLists = computed(() => {
    const event = this.event();
    const summary = this.summary();
    return event && summary && inviteeLists(event, summary);
  });
  /**
   * The players who are selected or drafted for a match, or the people who came to a training or social, as far as the
   * reader may see them.
   */
  readonly selectedTeam = computed(() =>
    sortInvitees(this.inviteeLists()?.selectedTeam ?? [], this.sortBy()),
  );
  /** The invited people who aren't in `selectedTeam`. */
  readonly viewListData = computed(() =>
    sortInvitees(this.inviteeLists()?.viewListData ?? [], this.sortBy()),
  );
  /** Whether the reader sees the whole team. If not, they only see whether they or their children are selected. */
  readonly canSeeTeam = computed(() => this.isManager() || !!this.event()?.publishOptions?.teamsheetVisible);
  readonly hasTeamSheet = computed(() => {
    const isMatch = this.event()?.eventType === 'Fixture';
    return isMatch && this.canSeeTeam() && this.selectedTeam().length > 0;
  });
  /**
   * Whether there will probably be a team sheet. The invited people are loaded a moment after the event, which often
   * shows already that somebody was selected.
   */
  readonly expectsTeamSheet = computed(() => {
    const event = this.event();
    const isMatch = event?.eventType === 'Fixture';
    if (!isMatch || this.summary() || this.hasInvitedError()) return this.hasTeamSheet();

    const isTeamConfirmed = (event.teamConfirmed ?? -1) > 0;
    return this.canSeeTeam() && (isSelected(event.eventUserStatus) || isTeamConfirmed);
  });

  private readonly allCompetitions = toSignal(this.competitions.watchCompetitions);
  readonly eventCompetition = computed(() => {
    const { competitionId = -1 } = this.event() ?? {};
    if (!this.allCompetitions() || competitionId <= 0) return undefined;
    return this.competitions.getCompetitionById(competitionId) || undefined;
  });

  readonly isCancelled = computed(() => {
    const event = this.event();
    return !!event && isCancelled(event);
  });

  /** Loads the invited people. */
  readonly tapToLoad = new Task(async (forceReload: boolean) => {
    const eventFixtureId = this.eventFixtureId();
    if (eventFixtureId > 0) {
      await this.requestInvited(eventFixtureId, { forceReload });
    }
  });
  /** Whether the invited people couldn't be loaded. */
  readonly hasInvitedError = signal(false);

  constructor() {
    reloadInvitedWhenMembersJoin(() => {
      const event = this.event();
      return event ? [event] : [];
    });
    this.searchOtherClubsIfMissing();
    this.loadInvitedOnceEventIsLoaded();
  }

  private searchOtherClubsIfMissing(): void {
    effect(() => {
      const eventFixtureId = this.eventFixtureId();
      const pageAddress = this.pageAddress();
      if (pageAddress && this.isMissingInClub()) {
        untracked(() => void this.searchOtherClubs(eventFixtureId, pageAddress));
      }
    });
  }

  /** The invited people are stored with the event, so the event has to be loaded first. */
  private loadInvitedOnceEventIsLoaded(): void {
    const loadedEventId = computed(() => {
      const event = this.loadedEvent();
      return event && isExistingEvent(event) ? event.eventFixtureId : 0;
    });
    effect(() => {
      const eventFixtureId = loadedEventId();
      if (!eventFixtureId) return;

      untracked(() => {
        void this.requestInvited(eventFixtureId, { isOpened: true });
        // Loads the latest version, because the stored event may be some minutes old.
        void this.events.getEventFixture(eventFixtureId);
      });
    });
  }

  /**
   * Returns the invited people with their names, and loads them first if necessary. If that fails, tells the person and
   * returns undefined.
   */
  async loadInvited(): Promise<EventUser[] | undefined> {
    if (!this.areInvitedNamesLoaded()) {
      const isLoaded = await this.loader.withLoader(() => this.waitForInvitedNames());
      if (!isLoaded) return undefined;
    }
    return this.summary()?.invited;
  }

  /** Returns false if the invited people can't be loaded. */
  private async waitForInvitedNames(): Promise<boolean> {
    if (!this.summary()) {
      const isLoaded = await this.requestInvited(this.eventFixtureId());
      if (!isLoaded) return false;
    }
    await Promise.all([firstDefinedValue(this.summaries), this.addressBook.waitForAllMembers()]);
    return true;
  }

  private async requestInvited(eventFixtureId: number, options?: InviteeOptions): Promise<boolean> {
    this.hasInvitedError.set(false);
    const isLoaded = await this.events.getInviteData(eventFixtureId, options);
    const isStillOpen = eventFixtureId === this.eventFixtureId();
    if (isStillOpen) {
      this.hasInvitedError.set(!isLoaded);
    }
    return isLoaded;
  }

  private async searchOtherClubs(eventFixtureId: number, pageAddress: string): Promise<void> {
    const isOpened = await this.elsewhere.openInOtherClub(eventFixtureId, pageAddress);
    if (!isOpened) {
      this.idNotFoundElsewhere.set(eventFixtureId);
    }
  }
}
