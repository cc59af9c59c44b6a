import { inject, Service } from '@angular/core';
import { StoredContactsService } from '@app/contacts/data/stored-contacts.service';
import { PassProductUpdateService } from '@app/payments/products/data/pass-product-update.service';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { EventFixture } from '@common/wire/events';
import { combineLatest, debounceTime, delay, distinctUntilChanged, map, merge, skip } from 'rxjs';
import { CalendarSyncService } from './calendar-sync.service';
import { EventInviteesService } from './event-invitees.service';
import { InviteePreloadingService } from './invitee-preloading.service';
import { KnownEventsService } from './known-events.service';
import { PendingAnswersService } from './pending-answers.service';
import { SingleEventService } from './single-event.service';
import { StoredEventsService } from './stored-events.service';

/** Answers from before a restart are sent one after another. After this pause, their results are loaded together. */
const SENT_ANSWERS_DELAY_MS = 1500;
/** The server needs a moment to invite people who have bought a pass. */
const PASS_INVITATION_DELAY_MS = 1000;

/** Updates the calendar when something has changed elsewhere, for example on another device. */
@Service()
export class CalendarUpdatesService {
  private readonly socket = inject(WebsocketService);
  private readonly sync = inject(CalendarSyncService);
  private readonly inviteePreloading = inject(InviteePreloadingService);
  private readonly clubs = inject(ClubService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly storedEvents = inject(StoredEventsService);
  private readonly invitees = inject(EventInviteesService);
  private readonly pendingAnswers = inject(PendingAnswersService);
  private readonly singleEvents = inject(SingleEventService);

  constructor() {
    this.syncAfterConnecting();
    this.followChangesOfOthers();
    inject(PassProductUpdateService)
      .passProductPurchase.pipe(skip(1), delay(PASS_INVITATION_DELAY_MS))
      .subscribe(() => runInBackground(this.sync.syncChanges(), 'The calendar'));
    this.reloadAnsweredEvents();
  }

  private syncAfterConnecting(): void {
    const isConnected = this.socket.socketConnected.pipe(
      map((state) => state === 'isOpenWs'),
      distinctUntilChanged(),
    );
    combineLatest([this.sync.eventsLoadedReady, isConnected]).subscribe(([areEventsRead, isOpen]) => {
      if (areEventsRead && isOpen) {
        this.inviteePreloading.reloadAnswers();
      }
    });
  }

  private followChangesOfOthers(): void {
    this.socket
      .pushes('saveEvent')
      .subscribe((push) => runInBackground(this.applyPushedEvent(push, true), 'The calendar'));
    this.socket
      .pushes('pushEventUpdate')
      .subscribe((push) => runInBackground(this.applyPushedEvent(push, false), 'The calendar'));
    // Members of other teams see other events, so load all of them again.
    const { rightsChanged, teamsChanged } = inject(StoredContactsService);
    merge(rightsChanged, teamsChanged).subscribe(() =>
      runInBackground(this.sync.reloadCalendar(), 'The calendar'),
    );
  }

  /** Updates the calendar after somebody else has changed an event. With `persist`, the event is stored on the device. */
  private async applyPushedEvent(
    { eventFixture, originUuid }: { eventFixture?: EventFixture; originUuid?: string },
    persist: boolean,
  ): Promise<void> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const isOwnChange = originUuid === this.socket.uuid;
    if (!eventFixture || isOwnChange || eventFixture.addressBookId !== addressBookId) return;

    const { eventFixtureId } = eventFixture;
    const needsNewAnswers = this.knownEvents.hasNewDayOrTeams(eventFixture);
    // The pushed event has the answer of the person who changed it, not that of the signed-in person. It also doesn't
    // say how many places are taken. So keep what is stored.
    const { spacesTaken } = this.knownEvents.findStoredEvent(eventFixtureId) ?? eventFixture;
    await this.storedEvents.mergeEvents([{ ...eventFixture, eventUserStatus: undefined, spacesTaken }], {
      persist,
    });
    if (!persist || needsNewAnswers) {
      await this.invitees.loadInvitees(eventFixtureId, { forceReload: true });
    }
  }

  /** Loads events again after answers from before a restart of the app were sent. */
  private reloadAnsweredEvents(): void {
    // The answers are sent one after another, so load the results once for all of them.
    this.pendingAnswers.sentInBackground
      .pipe(debounceTime(SENT_ANSWERS_DELAY_MS))
      .subscribe((sentAnswers = []) => {
        const eventIds = new Set(sentAnswers.map(({ eventFixtureId }) => eventFixtureId));
        if (!eventIds.size) return;

        const reloading = Promise.all([...eventIds].map((id) => this.reloadEvent(id)));
        const forgetAnswers = () => this.pendingAnswers.removeSentInBackground(sentAnswers);
        runInBackground(reloading.finally(forgetAnswers), 'The calendar');
      });
  }

  private async reloadEvent(eventFixtureId: number): Promise<void> {
    // The reply to an earlier request doesn't contain the change yet, so send a new request.
    await this.singleEvents.loadEvent(eventFixtureId, { validFor: 0 });
    await this.invitees.loadInvitees(eventFixtureId, { forceReload: true });
  }
}
