import { inject, Service } from '@angular/core';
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
import { EventFixtureService } from './event-fixture.service';
import {
  appliesToEvent,
  changeForOtherEvent,
  type EventChange,
  fieldsToSend,
  previousValues,
} from './event-saving';
import type { SaveOptions } from './event-saving.service';

/** Whom to notify of a change, and with which text. */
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
/** How long saving the reason for a cancellation may take. After that, the event is cancelled without a reason. */
const SAVING_REASON_TIMEOUT_MS = 8000;

const sharesTeam = (event: EventFixture, other: EventFixture) =>
  event.contactLabelIds.some((id) => other.contactLabelIds.includes(id));

/**
 * Whether the same change makes sense for both events of a batch. A batch can be a whole season, with the matches of
 * teams that have nothing to do with each other.
 */
const canChangeTogether = (event: EventFixture, other: EventFixture) =>
  other.eventFixtureId !== event.eventFixtureId &&
  other.eventType === event.eventType &&
  (event.eventType !== 'Fixture' || sharesTeam(event, other)) &&
  isExistingEvent(other) &&
  isUpcoming(other);

/** Saves, cancels and deletes single events or several at once. If the server refuses something, the person is told. */
@Service()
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
   * Creates a new event, or saves the changed fields of an existing one. Returns "settings" if the person wants to change
   * the reminders first. `onDatesLeft` gets the dates of a series for which no event could be created.
   */
  async save(
    event: EventFixture,
    changedFields: string[],
    { notificationText, ...notifications }: NotificationOptions,
    onDatesLeft?: (dates: number[]) => void,
  ): Promise<boolean | 'settings'> {
    const isNew = event.eventFixtureId <= 0;
    if (isNew) {
      // If this is a copy of another event, it still has that event's notification text.
      return this.create({ ...event, notificationText }, notifications.sendPrompts, onDatesLeft);
    }

    const change = this.changeRequest(event, changedFields);
    const updateFields = { ...change.updateFields, ...(notificationText && { notificationText }) };
    const request = { ...change, updateFields, ...notifications };
    return this.saveChange(event, request, { timeLimit: SAVING_TIMEOUT_MS });
  }

  private async create(
    event: EventFixture,
    sendPrompts: boolean,
    onDatesLeft?: (dates: number[]) => void,
  ): Promise<boolean | 'settings'> {
    const isSeries = (event.dates ?? []).length > 1;
    if (isSeries) {
      const result = await this.batches.createMultiple(event, sendPrompts, onDatesLeft);
      if (result !== 'complete') return result ?? false;
      this.eventUtils.showNewEvent(event);
      return true;
    }

    // The last event of a series may still be on its way to the server. Then this sends the same request again, and the
    // server creates the event only once.
    const created = await this.batches.createEvent(event, { sendPrompts, publishICal: true });
    if (!created) return false;
    this.eventUtils.showNewEvent(event, created.eventFixtureId);
    return true;
  }

  /** Saves changes without notifying anybody, because people are notified of something else that is done with the event. */
  async saveWithoutNotification(event: EventFixture, changedFields: string[]): Promise<boolean> {
    if (!changedFields.length) return true;
    const change = { ...this.changeRequest(event, changedFields), sendPrompts: false };
    return this.saveChange(event, change, { timeLimit: SAVING_TIMEOUT_MS, isOneOfMany: true });
  }

  private async saveChange(
    { imageData }: EventFixture,
    change: EventChange,
    saveOptions: SaveOptions,
  ): Promise<boolean> {
    const saved = await this.batches.saveEvent(change, saveOptions);
    if (saved) {
      await this.batches.uploadPicture(saved, imageData);
    }
    return !!saved;
  }

  private changeRequest(event: EventFixture, changedFields: string[]) {
    const { eventFixtureId, contactLabelIds } = event;
    const stored = this.storedEvent(event);
    return {
      eventFixtureId,
      updateFields: fieldsToSend(event, changedFields),
      ...previousValues(stored, changedFields),
      ...(changedFields.includes('contactLabelIds') && { contactLabelIds }),
      // Somebody else may be entering goals at the same moment. With the previous entries, the server can keep both
      // changes.
      ...(changedFields.includes('statistics') && { statisticsBefore: stored.statistics ?? [] }),
    };
  }

  /**
   * Asks whether a change or deletion also applies to other upcoming events of the batch, and returns these events.
   * Returns undefined if the person cancels, or if the batch can't be loaded. `before` is the event before the person
   * began to change it.
   */
  async chooseOtherEvents(
    event: EventFixture,
    edits?: EventEdits,
    header = 'events.batch.change',
    before = this.storedEvent(event),
  ): Promise<EventFixture[] | undefined> {
    const { eventFixtureId, batchId } = event;
    const changedFields = edits && Object.keys(editsBesidesDay(before, edits, this.dates));
    const isAffected = (other: EventFixture) =>
      !changedFields || changedFields.some(appliesToEvent(event, other));
    if (eventFixtureId <= 0 || !batchId || !isAffected(event)) return [];

    const batch = await this.events.getBatchEvents(batchId);
    // The batch couldn't be loaded, and the person was told. Change nothing, because they may want to change all events.
    if (!batch) return undefined;

    const others = batch.filter((other) => canChangeTogether(before, other) && isAffected(other));
    if (!others.length) return [];
    return this.alerts.choose(
      header,
      edits && this.batchExplanation(edits),
      this.batchChoices(others, before.startDate),
      'events.batch.continue',
      { backdropDismiss: false },
    );
  }

  private batchExplanation(edits: EventEdits): string {
    const textNames = ['changeSilent'];
    if ('startDate' in edits) {
      textNames.push('keepsDay');
    }
    return textNames.map((name) => this.language.text(`events.batch.${name}`)).join(' ');
  }

  /** Offers to change only one event, or the later ones as well, or all events of the batch. */
  private batchChoices(others: EventFixture[], startDate: number) {
    const choice = (name: string, value: EventFixture[]) => ({
      label: this.language.text(`events.batch.${name}`, { count: value.length + 1 }),
      value,
      checked: name === 'one',
    });
    const choices = [choice('one', [])];
    const laterEvents = others.filter((other) => other.startDate > startDate);
    if (laterEvents.length) {
      choices.push(choice('following', laterEvents));
    }
    if (laterEvents.length < others.length) {
      choices.push(choice('all', others));
    }
    return choices;
  }

  /**
   * Saves the change of an event, and applies it to others of its batch. Nobody is notified. `before` is the event
   * before the change.
   */
  async saveForSeveralEvents(
    event: EventFixture,
    edits: EventEdits,
    others: EventFixture[],
    before = this.storedEvent(event),
  ): Promise<boolean> {
    const ownChange = { ...this.changeRequest(event, Object.keys(edits)), sendPrompts: false };
    const sharedEdits = editsBesidesDay(before, edits, this.dates);
    const otherChanges = others.map((other) =>
      changeForOtherEvent(other, event, sharedEdits, this.dates, before),
    );
    const changes = [ownChange, ...otherChanges];
    const isComplete = await this.batches.saveChanges(
      'events.newEvent.multipleFixtures.updating',
      changes,
      event.imageData,
    );
    if (isComplete) {
      this.showCountToast(`${event.eventType}UpdatedMultiple`, changes.length);
    }
    return isComplete;
  }

  /** Cancels an event. Its members can read the reason in the calendar. */
  async cancelWithReason(event: EventFixture, reason: string): Promise<boolean> {
    const stored = this.storedEvent(event);
    const responseOptions = {
      ...stored.responseOptions,
      cancelledById: this.account.getCurrentUser().userAccountId,
      cancelledMessage: reason || undefined,
    };
    // If the reason couldn't be saved, the event is cancelled anyway.
    await this.saveReason(stored, responseOptions);
    const cancelled = await this.events.cancelEvent(event.eventFixtureId);
    return !!cancelled;
  }

  /** Asks whether a cancelled event takes place after all. With `namesDay`, the question names its day, or else its title. */
  askToRestore({ eventType, title, startDate }: EventFixture, namesDay: boolean): Promise<boolean> {
    return this.alerts.confirm(
      `events.editEvent.restore${eventType}`,
      namesDay ? this.dates.toFormat(startDate, 'DDDD') : title,
      'events.newEvent.multipleFixtures.yes',
      'events.newEvent.multipleFixtures.no',
    );
  }

  async reinstate(event: EventFixture): Promise<boolean> {
    const restored = await this.events.reinstateEvent(event.eventFixtureId);
    if (!restored || isCancelled(restored)) return false;

    if (restored.responseOptions?.cancelledById) {
      const responseOptions = { ...restored.responseOptions };
      delete responseOptions.cancelledById;
      delete responseOptions.cancelledMessage;
      await this.saveReason(restored, responseOptions);
    }
    return true;
  }

  /** Saves why an event is cancelled. It shows no toast of its own, because the person is told of the cancellation. */
  private saveReason(stored: EventFixture, responseOptions: ResponseOptions) {
    const change = {
      eventFixtureId: stored.eventFixtureId,
      updateFields: { responseOptions },
      sendPrompts: false,
      ...previousValues(stored, ['responseOptions']),
    };
    return this.batches.saveEvent(change, { isOneOfMany: true, timeLimit: SAVING_REASON_TIMEOUT_MS });
  }

  /** Deletes an event, after a confirmation. The person can include others of its batch. */
  async confirmAndDelete(event: EventFixture): Promise<boolean> {
    const others = await this.chooseOtherEvents(event, undefined, 'events.batch.delete');
    if (!others) return false;

    const paymentsSentence = await this.fees.paymentsSentence([event, ...others]);
    // Don't delete anything while it isn't known whether people have paid.
    if (paymentsSentence === false) return false;

    const isConfirmed = await this.alerts.confirm(
      `events.editEvent.delete${event.eventType}`,
      this.deletionQuestion(event, others.length + 1, paymentsSentence),
      'events.editEvent.deleteNow',
    );
    if (!isConfirmed) return false;
    if (others.length) return this.deleteSeveral([...others, event]);

    const deleted = await this.events.deleteEvent(event.eventFixtureId);
    if (deleted) {
      this.showCountToast(`${event.eventType}DeletedMultiple`, 1);
    }
    return !!deleted;
  }

  private deletionQuestion(event: EventFixture, count: number, paymentsSentence: string): string {
    const sentences = [this.language.text('events.editEvent.deleteText', { count })];
    const doPeopleExpectEvent =
      !isCancelled(event) &&
      isUpcoming(event) &&
      isVisibleToInvitees(event, event.eventUsersData?.data ?? []);
    if (doPeopleExpectEvent) {
      const text = paymentsSentence ? 'deleteTellsPayers' : 'deleteSilent';
      sentences.push(this.language.text(`events.editEvent.${text}`));
    }
    if (paymentsSentence) {
      sentences.push(paymentsSentence);
    }
    return sentences.join(' ');
  }

  private async deleteSeveral(events: EventFixture[]): Promise<boolean> {
    const deleteNext = async ({ eventFixtureId }: EventFixture, isLast: boolean) => {
      const deleted = await this.events.deleteEvent(eventFixtureId);
      if (!isLast) {
        await pauseBetweenEvents();
      }
      return deleted;
    };
    const isComplete = await this.batches.forEachEvent(
      'events.newEvent.multipleFixtures.deleting',
      events,
      deleteNext,
    );
    if (isComplete) {
      this.showCountToast(`${events[0]?.eventType}DeletedMultiple`, events.length);
    }
    return isComplete;
  }

  /** The event as it is stored, so that unsaved changes aren't part of a cancellation. */
  private storedEvent(event: EventFixture): EventFixture {
    return this.events.findEvent(event.eventFixtureId) ?? event;
  }

  private showCountToast(key: string, count: number): void {
    void this.toasts.presentToast(this.language.text(`events.editEvent.${key}`, { count }));
  }
}
