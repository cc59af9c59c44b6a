import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isCancelled, isExistingEvent, isUpcoming, isVisibleToInvitees } from '@common/events';
import type { EventFixture, ResponseOptions } from '@common/wire/events';
import { EventBatchesService, pauseBetweenEvents } from './event-batches.service';
import { editsBesidesDay, type EventEdits } from './event-edits';
import { EventFeesService } from './event-fees.service';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService, type SaveOptions } from './event-fixture.service';
import {
  appliesToEvent,
  changeForOtherEvent,
  type EventChange,
  fieldsToSend,
  previousValues,
} from './event-saving';

export interface NotificationOptions {
  sendPrompts: boolean;
  onlyNonResponders: boolean;
  /** The text that invited people read in the notification. */
  notificationText: string;
}

/**
 * After this time, the form says that the event isn't saved. The server needs a while, because it draws the event's
 * page.
 */
const SAVING_TIMEOUT_MS = 20_000;
/** How long a cancellation waits for its reason to be saved. On a slow connection, it goes on without it. */
const SAVING_REASON_TIMEOUT_MS = 8000;

/** A whole season can be created at once, for teams that have nothing to do with each other. */
const sharesTeam = (one: EventFixture, other: EventFixture) =>
  one.contactLabelIds.some((id) => other.contactLabelIds.includes(id));

/** Saves, cancels and deletes single events or several at once. If the server refuses something, the person is told. */
@Injectable({ providedIn: 'root' })
export class EventChangesService {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly batches = inject(EventBatchesService);
  private readonly fees = inject(EventFeesService);
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);

  /**
   * Creates a new event, or saves the changed fields (`names`) of an existing one. Returns "settings" if the person
   * wants to change the reminders first. `left` gets the dates of a series that still have no event.
   */
  async save(
    event: EventFixture,
    names: string[],
    { notificationText, ...telling }: NotificationOptions,
    left?: (dates: number[]) => void,
  ): Promise<boolean | 'settings'> {
    const { eventFixtureId, dates = [] } = event;
    const { sendPrompts } = telling;
    if (eventFixtureId <= 0) {
      // If this is a copy of another event, it still has that event's notification text.
      const planned = { ...event, notificationText };
      const made =
        dates.length < 2
          ? // This request equals the last one of a series. If that is still being sent, the server saves it once.
            await this.batches.createEvent(planned, { sendPrompts, publishICal: true })
          : await this.batches.createMultiple(planned, sendPrompts, left);
      if (!made || made === 'settings') return made ?? false;
      this.eventUtils.showNewEvent(event, typeof made === 'object' ? made.eventFixtureId : undefined);
      return true;
    }

    const change = this.changeRequest(event, names);
    const updateFields = { ...change.updateFields, ...(notificationText && { notificationText }) };
    return this.saveChange(event, { ...change, updateFields, ...telling }, { timeLimit: SAVING_TIMEOUT_MS });
  }

  /**
   * Saves changes without a notification, because people are notified of something else that is done with the event.
   */
  async saveWithoutNotification(event: EventFixture, names: string[]): Promise<boolean> {
    const change = { ...this.changeRequest(event, names), sendPrompts: false };
    return (
      !names.length || this.saveChange(event, change, { timeLimit: SAVING_TIMEOUT_MS, isOneOfMany: true })
    );
  }

  private async saveChange(
    { imageData }: EventFixture,
    change: EventChange,
    manner: SaveOptions,
  ): Promise<boolean> {
    const saved = await this.batches.saveEvent(change, manner);
    if (saved) {
      await this.batches.uploadPicture(saved, imageData);
    }
    return !!saved;
  }

  private changeRequest(event: EventFixture, names: string[]) {
    const { eventFixtureId, contactLabelIds } = event;
    return {
      eventFixtureId,
      updateFields: fieldsToSend(event, names),
      ...previousValues(this.storedEvent(event), names),
      ...(names.includes('contactLabelIds') && { contactLabelIds }),
      // Somebody else may be entering goals at the same moment.
      ...(names.includes('statistics') && { statisticsBefore: this.storedEvent(event).statistics ?? [] }),
    };
  }

  /**
   * Asks whether a change or deletion also applies to upcoming events of the same batch, and returns those events.
   * Returns undefined if the person cancels, or if the batch couldn't be loaded. `before` is the event before a first
   * try, which may already have moved it.
   */
  async chooseOtherEvents(
    event: EventFixture,
    edits?: EventEdits,
    header = 'events.batch.change',
    before = this.storedEvent(event),
  ): Promise<EventFixture[] | undefined> {
    const { eventFixtureId, batchId, eventType } = event;
    const { startDate } = before;
    const changed = edits && Object.keys(editsBesidesDay(before, edits, this.dates));
    const concerns = (other: EventFixture) => !changed || changed.some(appliesToEvent(event, other));
    if (eventFixtureId <= 0 || !batchId || !concerns(event)) return [];

    const batch = await this.events.getBatchEvents(batchId);
    // The batch couldn't be loaded, which the person was told. Change nothing, because they may mean all events.
    if (!batch) return undefined;

    const others = batch.filter(
      (other) =>
        other.eventFixtureId !== eventFixtureId &&
        other.eventType === eventType &&
        (eventType !== 'Fixture' || sharesTeam(before, other)) &&
        concerns(other) &&
        isExistingEvent(other) &&
        isUpcoming(other),
    );
    const following = others.filter((other) => other.startDate > startDate);
    if (!others.length) return [];

    const choice = (name: string, value: EventFixture[]) => ({
      label: this.language.text(`events.batch.${name}`, { count: value.length + 1 }),
      value,
      checked: name === 'one',
    });
    return this.alerts.choose(
      header,
      edits &&
        ['changeSilent', ...('startDate' in edits ? ['keepsDay'] : [])]
          .map((name) => this.language.text(`events.batch.${name}`))
          .join(' '),
      [
        choice('one', []),
        ...(following.length ? [choice('following', following)] : []),
        ...(following.length < others.length ? [choice('all', others)] : []),
      ],
      'events.batch.continue',
      { backdropDismiss: false },
    );
  }

  /**
   * Saves the change of an event, and applies it to others of its batch. Nobody is notified. `before` is the event
   * before the change.
   */
  async updateSeveral(
    event: EventFixture,
    edits: EventEdits,
    others: EventFixture[],
    before = this.storedEvent(event),
  ): Promise<boolean> {
    const names = Object.keys(edits);
    const shared = editsBesidesDay(before, edits, this.dates);
    const changes = [
      { ...this.changeRequest(event, names), sendPrompts: false },
      ...others.map((other) => changeForOtherEvent(other, event, shared, this.dates, before)),
    ];
    const heading = 'events.newEvent.multipleFixtures.updating';
    const isDone = await this.batches.saveChanges(heading, changes, event.imageData);
    if (isDone) {
      this.showCountToast(`${event.eventType}UpdatedMultiple`, changes.length);
    }
    return isDone;
  }

  /** Cancels an event. Its members can read the reason in the calendar. */
  async cancelWithReason(event: EventFixture, reason: string): Promise<boolean> {
    const { eventFixtureId } = event;
    const responseOptions = {
      ...this.storedEvent(event).responseOptions,
      cancelledById: this.account.getCurrentUser().userAccountId,
      cancelledMessage: reason || undefined,
    };
    // If the reason couldn't be saved, the event is cancelled anyway.
    await this.saveReason(this.storedEvent(event), responseOptions);
    return !!(await this.events.cancelEvent(eventFixtureId));
  }

  /**
   * Asks whether a cancelled event takes place after all. The question names its day if that has changed, or else its
   * title.
   */
  askToRestore({ eventType, title, startDate }: EventFixture, byDay: boolean): Promise<boolean> {
    return this.alerts.confirm(
      `events.editEvent.restore${eventType}`,
      byDay ? this.dates.toFormat(startDate, 'DDDD') : title,
      'events.newEvent.multipleFixtures.yes',
      'events.newEvent.multipleFixtures.no',
    );
  }

  async reinstate(event: EventFixture): Promise<boolean> {
    const { eventFixtureId } = event;
    const restored = await this.events.cancelEvent(eventFixtureId, true);
    if (!restored || isCancelled(restored)) return false;
    if (restored.responseOptions?.cancelledById) {
      const responseOptions = { ...restored.responseOptions };
      delete responseOptions.cancelledById;
      delete responseOptions.cancelledMessage;
      await this.saveReason(restored, responseOptions);
    }
    return true;
  }

  /** Shows no toast, because the person is told of the cancellation itself. */
  private saveReason(known: EventFixture, responseOptions: ResponseOptions) {
    const { eventFixtureId } = known;
    const change = {
      eventFixtureId,
      updateFields: { responseOptions },
      sendPrompts: false,
      ...previousValues(known, ['responseOptions']),
    };
    return this.batches.saveEvent(change, { isOneOfMany: true, timeLimit: SAVING_REASON_TIMEOUT_MS });
  }

  /** Deletes an event, after a confirmation. The person can include others of its batch. */
  async confirmAndDelete(event: EventFixture): Promise<boolean> {
    const { eventType, eventFixtureId } = event;
    const others = await this.chooseOtherEvents(event, undefined, 'events.batch.delete');
    if (!others) return false;

    const isExpected =
      !isCancelled(event) &&
      isUpcoming(event) &&
      isVisibleToInvitees(event, event.eventUsersData?.data ?? []);
    const paid = await this.fees.paymentsSentence([event, ...others]);
    // Don't delete anything while it isn't known whether people have paid.
    if (paid === false) return false;

    const question = [
      this.language.text('events.editEvent.deleteText', { count: others.length + 1 }),
      ...(isExpected ? [this.language.text('events.editEvent.deleteSilent')] : []),
      ...(paid ? [paid] : []),
    ].join(' ');
    const action = `events.editEvent.delete${eventType}`;
    if (!(await this.alerts.confirm(action, question, 'events.editEvent.deleteNow'))) return false;
    if (others.length) return this.deleteSeveral([...others, event]);
    if (!(await this.events.deleteEvent(eventFixtureId))) return false;

    this.showCountToast(`${eventType}DeletedMultiple`, 1);
    return true;
  }

  private async deleteSeveral(events: EventFixture[]): Promise<boolean> {
    const isDone = await this.batches.forEachEvent(
      'events.newEvent.multipleFixtures.deleting',
      events,
      async ({ eventFixtureId }, isLast) => {
        const deleted = await this.events.deleteEvent(eventFixtureId);
        if (!isLast) {
          await pauseBetweenEvents();
        }
        return deleted;
      },
    );
    if (isDone) {
      this.showCountToast(`${events[0]?.eventType}DeletedMultiple`, events.length);
    }
    return isDone;
  }

  /** The event as it is stored, so that unsaved changes aren't part of a cancellation. */
  private storedEvent(event: EventFixture): EventFixture {
    return this.events.findEvent(event.eventFixtureId) ?? event;
  }

  private showCountToast(key: string, count: number): void {
    void this.toasts.presentToast(this.language.text(`events.editEvent.${key}`, { count }));
  }
}
