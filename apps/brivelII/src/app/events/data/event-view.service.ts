import { computed, effect, inject, Injectable, signal, untracked } from '@angular/core';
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
import { EventRightsService } from './event-rights.service';
import { invitedAmong } from './invited';
import { inviteeLists } from './invitee-lists';
import { sortInvitees, type SortChoice } from './invitee-order';
import { isWithheld } from './merge-events';
import { reloadInvitedWhenMembersJoin } from './newcomers';

/** One event as its pages show it, with the reader's role in it. Each page provides its own instance. */
@Injectable()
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
    toObservable(computed(() => ({ id: this.eventFixtureId(), tries: this.loadAttempts() }))).pipe(
      switchMap(({ id }) => (id > 0 ? this.events.getEvent(id) : of(undefined))),
    ),
  );
  private readonly loadedEvent = computed(() => {
    const answer = this.receivedEvent();
    return answer && isWithheld(answer) ? false : answer;
  });
  readonly event = computed(() => {
    const [loaded, given, id] = [this.loadedEvent(), this.preloadedEvent(), this.eventFixtureId()];
    if (loaded && loaded.eventFixtureId === id) return loaded;
    return given?.eventFixtureId === id ? given : undefined;
  });
  /** The opponent or title, and the day, for example "Tern Point, Friday 7 Jan". */
  readonly nameWithDate = computed(() => {
    const event = this.event();
    if (!event) return undefined;
    return [event.opponent || event.title, this.dates.dayWithYear(eventStart(event))]
      .filter(Boolean)
      .join(', ');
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
  readonly retryLoading = () => this.loadAttempts.update((tries) => tries + 1);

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
    return !!event && isLabelManager(this.currentUser(), event.contactLabelIds, labels, event.eventType);
  });
  /** The people for whom the reader can answer: themselves and their children, if they are invited. */
  readonly availabilityViewsRequired = computed(() => {
    const event = this.event();
    if (!event) return [];

    this.eventRights.members();
    const labels = this.oldAndNewContactLabels();
    const family = this.eventUtils.buildAvailabilityViews(
      event,
      this.currentUser(),
      this.currentClub(),
      labels,
    );
    return invitedAmong(family, event);
  });

  /** Whether to list parents who only accompany their child. Socials always list them. */
  readonly showGuardians = signal(false);
  readonly sortBy = signal<SortChoice>('statusName');

  readonly summary = computed(() => {
    const event = this.event();
    if (!event?.eventUsersData || !this.isAddressBookReady()) return undefined;

    this.eventRights.members();
    // The address book may be complete a moment before the list of members changes.
    this.isAddressBookComplete();
    this.contactLabels();
    return this.eventUtils.checkInviteData(event, event.eventUsersData, event.addressBookId, {
      showGuardians: event.eventType === 'Social' || this.showGuardians(),
    });
  });
  private readonly summaries = toObservable(this.summary);
  /** Whether the invited people are loaded with their names, which takes a few seconds after the start. */
  readonly areInvitedNamesLoaded = computed(() => {
    const summary = this.summary();
    return (
      !!summary &&
      (!summary.missing.some(({ userAccountId }) => userAccountId > 0) || !!this.isAddressBookComplete())
    );
  });
  private readonly inviteeLists = computed(() => {
    const summary = this.summary();
    return summary && inviteeLists(summary);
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
  readonly hasTeamSheet = computed(
    () => this.event()?.eventType === 'Fixture' && this.canSeeTeam() && !!this.selectedTeam().length,
  );
  /**
   * Whether there will probably be a team sheet. The invited people are loaded a moment after the event, which often
   * shows already that somebody was selected.
   */
  readonly expectsTeamSheet = computed(() => {
    const event = this.event();
    if (event?.eventType !== 'Fixture' || this.summary() || this.hasInvitedError())
      return this.hasTeamSheet();
    return this.canSeeTeam() && (isSelected(event.eventUserStatus) || (event.teamConfirmed ?? -1) > 0);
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
  readonly tapToLoad = new Task(async (fresh: boolean) => {
    const id = this.eventFixtureId();
    if (id > 0) {
      await this.requestInvited(id, fresh);
    }
  });
  /** Whether the invited people couldn't be loaded. */
  readonly hasInvitedError = signal(false);

  constructor() {
    reloadInvitedWhenMembersJoin(() => [this.event() ?? []].flat());
    effect(() => {
      const [id, address] = [this.eventFixtureId(), this.pageAddress()];
      if (address && this.isMissingInClub()) {
        untracked(() => void this.searchOtherClubs(id, address));
      }
    });
    // The invited people are stored with the event, so the event has to be loaded first.
    const found = computed(() => {
      const event = this.loadedEvent();
      return event && isExistingEvent(event) ? event.eventFixtureId : 0;
    });
    effect(() => {
      const id = found();
      if (!id) return;
      untracked(() => {
        void this.requestInvited(id, false, true);
        // The stored event may be some minutes old.
        void this.events.getEventFixture(id);
      });
    });
  }

  /**
   * Returns the invited people with their names, and loads them first if necessary. If that fails, tells the person and
   * returns undefined.
   */
  async loadInvited(): Promise<EventUser[] | undefined> {
    if (!this.areInvitedNamesLoaded()) {
      const isTold = await this.loader.withLoader(async () => {
        if (!this.summary() && !(await this.requestInvited(this.eventFixtureId(), false))) return false;
        await Promise.all([firstDefinedValue(this.summaries), this.addressBook.waitForAllMembers()]);
        return true;
      });
      if (!isTold) return undefined;
    }
    return this.summary()?.invited;
  }

  private async requestInvited(id: number, fresh: boolean, isOpened = false): Promise<boolean> {
    this.hasInvitedError.set(false);
    const isTold = await this.events.getInviteData(id, fresh, isOpened);
    if (id === this.eventFixtureId()) {
      this.hasInvitedError.set(!isTold);
    }
    return isTold;
  }

  private async searchOtherClubs(id: number, address: string): Promise<void> {
    if (!(await this.elsewhere.openInOtherClub(id, address))) {
      this.idNotFoundElsewhere.set(id);
    }
  }
}
