/*
 * Sends changes of events to the server and then brings the device up to date with the event in
 * the answer. Saving, cancelling and deleting follow the same path: request, merge into the stored
 * events, then publish in the background if the app itself fills the club's website. Otherwise a
 * save asks the server to publish, through a flag in the request. Methods that change an event
 * resolve to its latest known version, or to false if the request failed and the error was handled
 * here.
 */
import { inject, Injector, Service } from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { runInBackground } from '@app/session/data/run-in-background';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { Environment } from '@common/environment';
import type { EventFixture, EventSaveRequest } from '@common/wire/events';
import { isDemoVenue } from './demo-fixture';
import { withEdits } from './event-edits';
import { EventInviteesService } from './event-invitees.service';
import { previousValues } from './event-saving';
import { KnownEventsService } from './known-events.service';
import { PendingAnswersService } from './pending-answers.service';
import { StoredEventsService } from './stored-events.service';

export interface SaveOptions {
  /**
   * Passed on to the request. If it runs out, no toast is shown, so a caller that sets it has to
   * report the delay itself. It has no effect together with `isResult`.
   */
  timeLimit?: number;
  /**
   * True if this event is one of several. No toast is shown then, because the caller says at the end that all are
   * saved.
   */
  isOneOfMany?: boolean;
  /** Whether this saves the result of a match. A result is shown at once, and waits on the device for a network. */
  isResult?: boolean;
}

/**
 * These only matter when the server publishes. If the app publishes the club's events,
 * `publishEvent` ignores them.
 */
export interface PublishOptions {
  useMkII?: boolean;
  runNow?: boolean;
  brivelApp?: string;
  renderOnLocal?: boolean;
}

const webApp = `${Environment.webHost}/`;

/** Saves, cancels, deletes and publishes events. */
@Service()
export class EventSavingService {
  private readonly toasts = inject(ToastService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly socket = inject(WebsocketService);
  private readonly pendingAnswers = inject(PendingAnswersService);
  private readonly storedEvents = inject(StoredEventsService);
  private readonly invitees = inject(EventInviteesService);
  private readonly userActions = inject(UserActionService);
  private readonly clubs = inject(ClubService);

  private readonly injector = inject(Injector);
  /**
   * Without any registered slots the list is empty, and `publishEvent` then has no action to run.
   */
  private readonly slots = inject(AREA_SLOTS, { optional: true }) ?? [];

  /**
   * Resolves to false after a failed request, but rejects if the error isn't a `RequestError`.
   * Callers therefore have to check for false before they use the event.
   */
  async saveEvent(change: EventSaveRequest, saveOptions: SaveOptions = {}): Promise<EventFixture | false> {
    let savedEvent: EventFixture | undefined;
    try {
      const answer = await this.sendEvent(change, saveOptions);
      savedEvent = answer.eventFixture;
    } catch (error) {
      this.showSavingError(error, saveOptions);
      return false;
    }
    if (!saveOptions.isOneOfMany) {
      void this.toasts.presentToast('event.eventSaved');
    }
    // Without an event in the answer, there is nothing to merge, publish or record.
    if (!savedEvent) return false;

    await this.showSavedEvent(savedEvent, change);
    this.recordSaving(savedEvent, change);
    return this.knownEvents.findEvent(savedEvent.eventFixtureId) ?? savedEvent;
  }

  private sendEvent(change: EventSaveRequest, { timeLimit, isResult }: SaveOptions) {
    // The change is spread last, so a field such as `publishEvent` in it wins over the default
    // here. By default the server publishes only if the app doesn't, as otherwise both would do
    // it.
    const fields = {
      useMkII: true,
      publishEvent: !this.appPublishesEvents,
      brivelApp: webApp,
      runNow: false,
      renderOnLocal: false,
      ...change,
    };
    if (!isResult) return this.socket.request('saveEvent', fields, { timeLimit });

    // A result goes through the pending answers, which get the bare change without the defaults
    // above. The request has to use the uuid they hand out, and is persisted instead of limited in
    // time.
    const { eventFixtureId } = change;
    return this.pendingAnswers.showWhileSending({ eventFixtureId, resultChange: change }, (uuid) =>
      this.socket.request('saveEvent', fields, { uuid, persisted: true }),
    );
  }

  private showSavingError(error: unknown, { timeLimit }: SaveOptions): void {
    // Anything but a failed request is thrown again, so that a programming error isn't shown as a
    // saving problem.
    if (!(error instanceof RequestError)) throw error;

    // If the person has changed to another club, the event is saved anyway, so there is nothing to report.
    const needsNoMessage = !isWorthReporting(error);
    const isReportedByCaller = timeLimit && error.reason === 'late';
    if (needsNoMessage || isReportedByCaller) return;

    if (error.message) {
      void this.toasts.presentToast(error.message, 'event.errorSaving');
    } else {
      void this.toasts.presentToast('event.errorSaving');
    }
  }

  /** Updates the calendar and the club's website. */
  private async showSavedEvent(savedEvent: EventFixture, change: EventSaveRequest): Promise<void> {
    // An id of -1 stands for an event that doesn't exist on the server yet. Such an event is added
    // to the calendar unless `linkCreator` is false. With id 42, or with -1 and `linkCreator:
    // false`, the merge gets `knownOnly: true`.
    const isNewInCalendar = change.eventFixtureId === -1 && change.linkCreator !== false;
    // This has to be asked before the merge, because afterwards the stored event already has the
    // new day and teams.
    const needsNewAnswers = this.knownEvents.hasNewDayOrTeams(savedEvent);
    await this.storedEvents.mergeEvents([savedEvent], { knownOnly: !isNewInCalendar });
    if (needsNewAnswers) {
      this.invitees.loadInviteesSoon(savedEvent.eventFixtureId, { forceReload: true });
    }
    if (this.appPublishesEvents) {
      // Not awaited, so the caller gets its event without waiting for the website.
      runInBackground(this.publishEvent(savedEvent.eventFixtureId, savedEvent), 'The calendar');
    }
  }

  private recordSaving(savedEvent: EventFixture, change: EventSaveRequest): void {
    if (!isDemoVenue(savedEvent.locationAddress)) {
      this.userActions.recordOnce('created1Event');
    }
    if (change.updateFields?.statistics?.length) {
      this.userActions.recordOnce('addedMatchStats');
    }
  }

  changeOptions(
    event: EventFixture,
    changedOptions: Pick<EventFixture, 'publishOptions' | 'responseOptions'>,
    saveOptions?: SaveOptions,
  ): Promise<EventFixture | false> {
    const { eventFixtureId } = event;
    // The caller's event may be outdated, so the edits are applied to the latest known version.
    // The event passed in is only the fallback.
    const latestEvent = this.knownEvents.findEvent(eventFixtureId) ?? event;
    const { publishOptions, responseOptions } = withEdits(latestEvent, changedOptions);
    // Only the groups that the caller changed are sent, although `withEdits` returns both. For
    // example, a change of `responseOptions` alone sends the whole merged `responseOptions`, with
    // its earlier state in `before`, and leaves out `publishOptions`.
    const updateFields: Partial<EventFixture> = {};
    if (changedOptions.publishOptions) {
      updateFields.publishOptions = publishOptions;
    }
    if (changedOptions.responseOptions) {
      updateFields.responseOptions = responseOptions;
    }
    const change = {
      eventFixtureId,
      localId: Date.now(),
      updateFields,
      ...previousValues(latestEvent, Object.keys(updateFields)),
      sendPrompts: false,
    };
    return this.saveEvent(change, saveOptions);
  }

  /**
   * With `reinstate`, this takes back a cancellation instead. Both directions handle the answer in
   * the same way.
   */
  async cancelEvent(
    eventFixtureId: number,
    reinstate = false,
    notifyAll?: boolean,
  ): Promise<EventFixture | false> {
    const method = reinstate ? 'reinstateEventFixture' : 'cancelEventFixture';
    const answer = await toastOnError(
      this.toasts,
      this.socket.request(method, { notifyAll, eventFixtureId }),
    );
    return answer ? this.applyServerEvent(answer.eventFixture) : false;
  }

  async deleteEvent(eventFixtureId: number): Promise<EventFixture | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('deleteEvent', { eventFixtureId }));
    return answer ? this.applyServerEvent(answer.eventFixture) : false;
  }

  /** Updates the calendar and the club's website with an event that the server has just changed. */
  private async applyServerEvent(event: EventFixture): Promise<EventFixture> {
    const { eventFixtureId } = event;
    // An event that isn't stored on this device is merged with `knownOnly`, so that cancelling or
    // deleting it doesn't put it into the calendar.
    const isInCalendar = !!this.storedEvents.findById(eventFixtureId);
    await this.storedEvents.mergeEvents([event], { knownOnly: !isInCalendar });
    if (this.appPublishesEvents) {
      runInBackground(this.publishEvent(eventFixtureId, event), 'The calendar');
    }
    return this.knownEvents.findEvent(eventFixtureId) ?? event;
  }

  /**
   * Has two separate paths. If the app publishes the club's events, the registered action gets the
   * event, and the result is true when there is no event or no action. Otherwise the server is
   * asked, with the options as given.
   */
  async publishEvent(
    eventFixtureId: number,
    event?: EventFixture,
    options: PublishOptions = {},
  ): Promise<{ htmlUrl?: string } | boolean> {
    const {
      useMkII = true,
      runNow = false,
      brivelApp = Environment.webHost,
      renderOnLocal = false,
    } = options;
    if (this.appPublishesEvents) {
      // A deleted event isn't stored on the device any more, but has to be removed from the website's lists.
      const eventToPublish = this.knownEvents.findEvent(eventFixtureId) ?? event;
      const publish = actionOf(this.slots, 'publishEvent');
      return eventToPublish && publish ? publish(this.injector, eventToPublish) : true;
    }

    // Only the event passed in is checked here, not the stored one. Without it, the request is
    // sent.
    const mustNotBePublished = event?.publishAttempted === -1;
    if (mustNotBePublished) return false;
    const fields = { eventFixtureId, useMkII, runNow, brivelApp, renderOnLocal, printLogs: false as const };
    return toastOnError(this.toasts, this.socket.request('publishEvent', fields));
  }

  /** Whether the club shows events on its own website, which the app publishes. */
  private get appPublishesEvents(): boolean {
    // Read again on each use, so the answer follows the current club. A club without website data
    // counts as not publishing through the app.
    const { sitesData } = this.clubs.getCurrentClub();
    const website = sitesData?.sitesContent as { publishedEvents?: unknown } | undefined;
    return !!website?.publishedEvents;
  }
}
