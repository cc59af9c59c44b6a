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
import { followNewcomers } from './newcomers';

/** One event as its pages show it, and what the reader is there. Each page provides its own. */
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
  private readonly addressBookReady = toSignal(this.addressBook.addressBookReady);
  private readonly isBookWhole = toSignal(this.addressBook.full2022AddressBookReady);

  readonly eventFixtureId = signal(0);
  /** For who holds the event already. */
  readonly given = signal<EventFixture | undefined>(undefined);

  private readonly tries = signal(0);
  private readonly answer = toSignal(
    toObservable(computed(() => ({ id: this.eventFixtureId(), tries: this.tries() }))).pipe(
      switchMap(({ id }) => (id > 0 ? this.events.getEvent(id) : of(undefined))),
    ),
  );
  private readonly loaded = computed(() => {
    const answer = this.answer();
    return answer && isWithheld(answer) ? false : answer;
  });
  readonly event = computed(() => {
    const [loaded, given, id] = [this.loaded(), this.given(), this.eventFixtureId()];
    if (loaded && loaded.eventFixtureId === id) return loaded;
    return given?.eventFixtureId === id ? given : undefined;
  });
  /** "Tern Point, Friday 7 Jan" */
  readonly name = computed(() => {
    const event = this.event();
    if (!event) return undefined;
    return [event.opponent || event.title, this.dates.dayWithYear(eventStart(event))]
      .filter(Boolean)
      .join(', ');
  });
  /** The address of a page that may have been opened by a link; a page within others has none. */
  readonly address = signal('');
  private readonly soughtElsewhere = signal(0);
  private readonly isNotHere = computed(() => this.loaded() === false && !this.event());
  /** There is none for the person, or nobody could say. */
  readonly missing = computed(
    () => this.isNotHere() && (!this.address() || this.soughtElsewhere() === this.eventFixtureId()),
  );

  /** Looks for a missing event once more. */
  readonly lookAgain = () => this.tries.update((tries) => tries + 1);

  readonly currentUser = this.eventRights.currentUser;
  /** The club has yet to let the person in, and shows them no event. */
  readonly waits = computed(() => isWaiting(this.currentUser()));
  readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /** Of this season. */
  readonly contactLabels = toSignal(inject(ContactLabelService).currentContactLabels);
  readonly oldAndNewContactLabels = computed(() => this.eventRights.allLabels() ?? []);
  readonly eventContactLabels = computed(() => {
    const event = this.event();
    return event ? calcEvContactLabels(event, this.oldAndNewContactLabels()) : [];
  });
  readonly theSport = computed(() => calcSportCode(this.currentClub(), this.eventContactLabels()));

  /** It was deleted, perhaps by somebody else while it stands here. */
  readonly isGone = computed(() => {
    const event = this.event();
    return !!event && !isExistingEvent(event);
  });
  readonly isManager = computed(() => {
    const event = this.event();
    return !!event && !this.isGone() && this.eventRights.manages(event);
  });
  readonly collects = computed(() => {
    const event = this.event();
    return !!event && this.isManager() && this.eventRights.collects(event);
  });
  /** Manages one of the teams, whom the event may keep out all the same. */
  readonly mightOfBeenManager = computed(() => {
    const event = this.event();
    const labels = labelsById(this.oldAndNewContactLabels());
    return !!event && isLabelManager(this.currentUser(), event.contactLabelIds, labels, event.eventType);
  });
  /** The person and their children, as far as they are asked. */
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

  /** Lists parents who come only with their child, too. Socials always do. */
  readonly showGuardians = signal(false);
  readonly sortBy = signal<SortChoice>('statusName');

  readonly summary = computed(() => {
    const event = this.event();
    if (!event?.eventUsersData || !this.addressBookReady()) return undefined;

    this.eventRights.members();
    // The list of members may be told a moment after the book is whole.
    this.isBookWhole();
    this.contactLabels();
    return this.eventUtils.checkInviteData(event, event.eventUsersData, event.addressBookId, {
      showGuardians: event.eventType === 'Social' || this.showGuardians(),
    });
  });
  private readonly summaries = toObservable(this.summary);
  /** In the first seconds the invited people still lack their names. */
  readonly isKnown = computed(() => {
    const summary = this.summary();
    return (
      !!summary && (!summary.missing.some(({ userAccountId }) => userAccountId > 0) || !!this.isBookWhole())
    );
  });
  private readonly lists = computed(() => {
    const summary = this.summary();
    return summary && inviteeLists(summary);
  });
  /** The team with its draft, or who came to what is no match, as far as the person may know it. */
  readonly selectedTeam = computed(() => sortInvitees(this.lists()?.selectedTeam ?? [], this.sortBy()));
  /** Everybody else who is invited. */
  readonly viewListData = computed(() => sortInvitees(this.lists()?.viewListData ?? [], this.sortBy()));
  /** Else the person is only told whether they are picked themselves, and their children. */
  readonly knowsTeam = computed(() => this.isManager() || !!this.event()?.publishOptions?.teamsheetVisible);
  readonly hasTeamSheet = computed(
    () => this.event()?.eventType === 'Fixture' && this.knowsTeam() && !!this.selectedTeam().length,
  );
  /** The invited people come a moment after the event, which often tells that somebody was picked. */
  readonly expectsTeamSheet = computed(() => {
    const event = this.event();
    if (event?.eventType !== 'Fixture' || this.summary() || this.hasFailed()) return this.hasTeamSheet();
    return this.knowsTeam() && (isSelected(event.eventUserStatus) || (event.teamConfirmed ?? -1) > 0);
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

  /** Asks who is invited. */
  readonly tapToLoad = new Task(async (fresh: boolean) => {
    const id = this.eventFixtureId();
    if (id > 0) {
      await this.askWho(id, fresh);
    }
  });
  /** Nobody could say who is invited. */
  readonly hasFailed = signal(false);

  constructor() {
    followNewcomers(() => [this.event() ?? []].flat());
    effect(() => {
      const [id, address] = [this.eventFixtureId(), this.address()];
      if (address && this.isNotHere()) {
        untracked(() => void this.lookElsewhere(id, address));
      }
    });
    // The answer belongs to the event, so that has to be there.
    const found = computed(() => {
      const event = this.loaded();
      return event && isExistingEvent(event) ? event.eventFixtureId : 0;
    });
    effect(() => {
      const id = found();
      if (!id) return;
      untracked(() => {
        void this.askWho(id, false, true);
        // What the device keeps may be some minutes old.
        void this.events.getEventFixture(id);
      });
    });
  }

  /**
   * Who is invited, for what a person begins before the list is there. Undefined when nobody can say, which they were
   * told.
   */
  async invited(): Promise<EventUser[] | undefined> {
    if (!this.isKnown()) {
      const isTold = await this.loader.withLoader(async () => {
        if (!this.summary() && !(await this.askWho(this.eventFixtureId(), false))) return false;
        await Promise.all([firstDefinedValue(this.summaries), this.addressBook.whole()]);
        return true;
      });
      if (!isTold) return undefined;
    }
    return this.summary()?.invited;
  }

  private async askWho(id: number, fresh: boolean, isOpened = false): Promise<boolean> {
    this.hasFailed.set(false);
    const isTold = await this.events.getInviteData(id, fresh, isOpened);
    if (id === this.eventFixtureId()) {
      this.hasFailed.set(!isTold);
    }
    return isTold;
  }

  private async lookElsewhere(id: number, address: string): Promise<void> {
    if (!(await this.elsewhere.open(id, address))) {
      this.soughtElsewhere.set(id);
    }
  }
}
