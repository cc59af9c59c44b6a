import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { CropDeliveryService } from '@app/shared/data/images/crop-delivery.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { firstDefinedValue } from '@common/loadable';
import { wait } from '@common/wait';
import type { EventFixture } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { type EventChange, eventOnDay, fieldsToSend } from './event-saving';
import type { SaveOptions } from './event-saving.service';
import { movesToSeason, type SeasonMove } from './season-move';

/**
 * "settings" means that the person wants to change the reminders first. Undefined means that they cancelled, or that an
 * event couldn't be saved.
 */
export type BatchResult = 'complete' | 'settings' | undefined;

/** Thrown to skip the remaining events after the server has refused one. The person has already been told. */
class BatchStopped extends Error {}

/** Gives the server time to update the calendars of all invited people before the next event arrives. */
export const pauseBetweenEvents = () => wait(300);

/** The hour at which the server sends reminders. */
const REMINDER_HOUR = 9;

/** Creates or changes many events, one after another. */
@Service()
export class EventBatchesService {
  private readonly alerts = inject(AlertsService);
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly delivery = inject(CropDeliveryService);
  private readonly toasts = inject(ToastService);

  /**
   * Creates an event on each of its `dates`, after a confirmation. `onDatesLeft` gets the dates for which no event
   * could be created, so that the next try creates nothing twice. It is called again if such an event is saved late. If
   * `sendPrompts` is "late", people are only notified now if the first reminder of an event was already due.
   */
  async createMultiple(
    event: EventFixture,
    sendPrompts: boolean | 'late' = false,
    onDatesLeft: (dates: number[]) => void = () => undefined,
  ): Promise<BatchResult> {
    const { dates = [], eventType, finalPromptDuration } = event;
    const isConfirmed = await this.alerts.confirm(
      this.language.text(`events.newEvent.multipleFixtures.createMultiple.${eventType}`, {
        count: dates.length,
      }),
      undefined,
      'events.newEvent.multipleFixtures.yes',
      'events.newEvent.multipleFixtures.no',
    );
    if (!isConfirmed) return undefined;
    if (!(await this.confirmMissedReminder(dates[0], finalPromptDuration))) return 'settings';
    return this.createOnDates(event, dates, sendPrompts, onDatesLeft);
  }

  private async createOnDates(
    event: EventFixture,
    dates: number[],
    sendPrompts: boolean | 'late',
    onDatesLeft: (dates: number[]) => void,
  ): Promise<BatchResult> {
    const datesLeft = new Set(dates);
    let isFinished = false;
    const reportDatesLeft = () => {
      if (datesLeft.size < dates.length) {
        onDatesLeft([...datesLeft]);
      }
    };
    const onCreated = (saved: EventFixture | false, { startDate }: EventFixture) => {
      if (!saved) return;
      datesLeft.delete(startDate);
      if (!isFinished) return;

      // The event was saved after all, although the person had stopped waiting for it.
      reportDatesLeft();
      if (!datesLeft.size) {
        this.showSavedCount(dates.length);
      }
    };

    try {
      const events = dates.map((startDate) => eventOnDay(event, startDate, this.dates));
      const result = await this.createEach(events, sendPrompts, onCreated);
      const createdCount = dates.length - datesLeft.size;
      if (createdCount) {
        this.showSavedCount(createdCount);
      }
      return result;
    } finally {
      isFinished = true;
      if (datesLeft.size) {
        reportDatesLeft();
      }
    }
  }

  /** Creates events that were read from a table. `onCreated` is called after each event, also if the server refuses it. */
  async importMultiple(
    events: readonly EventFixture[],
    sendPrompts = false,
    onCreated?: (saved: EventFixture | false, event: EventFixture) => void,
  ): Promise<BatchResult> {
    const [firstEvent] = events;
    const mayCreate = await this.confirmMissedReminder(
      firstEvent?.startDate,
      firstEvent?.finalPromptDuration,
    );
    return mayCreate ? this.createEach(events, sendPrompts, onCreated) : 'settings';
  }

  /** Offers to move the events that start in the new season to the teams of that season. */
  async updateEventContactLabels(): Promise<void> {
    const [season, events, labels] = await Promise.all([
      this.products.getCurrentClubSeason(),
      firstDefinedValue(this.events.viewEvents),
      firstDefinedValue(this.labels.allContactLabels),
    ]);
    if (!season) return;

    const moves = movesToSeason(events, labels, season.startTimestamp);
    if (!moves.length) return;

    const question = this.language.text('events.newSeason.question', { count: moves.length });
    const isConfirmed = await this.alerts.confirm(
      'events.newSeason.title',
      question,
      'events.newSeason.update',
    );
    if (isConfirmed) {
      await this.moveToSeason(moves);
    }
  }

  private async moveToSeason(moves: SeasonMove[]): Promise<void> {
    let savedCount = 0;
    const saveMove = async ({ event, contactLabelIds }: SeasonMove, isLast: boolean) => {
      const { eventFixtureId } = event;
      const change = { eventFixtureId, contactLabelIds, sendPrompts: false, publishICal: isLast };
      const saved = await this.saveEvent(change, { isOneOfMany: true });
      if (saved) {
        savedCount++;
      }
    };
    // If an event is refused, the person is told, and the others are still moved.
    await this.forEachEvent('events.newSeason.updating', moves, saveMove, { stopsIfRefused: false });
    if (savedCount) {
      this.showSavedCount(savedCount);
    }
  }

  /** Creates an event, then uploads its picture, which needs the event's id. */
  async createEvent(
    event: EventFixture,
    options: Omit<EventChange, 'eventFixtureId'>,
    saveOptions?: SaveOptions,
  ): Promise<EventFixture | false> {
    const { contactLabelIds, series } = event;
    const change = {
      eventFixtureId: -1,
      contactLabelIds,
      ...(series && { series }),
      ...options,
      updateFields: fieldsToSend(event),
    };
    const saved = await this.saveEvent(change, saveOptions);
    return saved ? this.uploadPicture(saved, event.imageData) : false;
  }

  /** Uploads the picture of a saved event. If that fails, the person is told, and the event stays saved without it. */
  async uploadPicture(saved: EventFixture, imageData: string | undefined): Promise<EventFixture> {
    if (!imageData) return saved;
    const imageUrl = await this.delivery.uploadEventImage(saved.eventFixtureId, imageData);
    if (!imageUrl) return saved;

    const eventWithPicture = { ...saved, imageUrl };
    await this.events.mergeEvents([eventWithPicture], { knownOnly: true });
    return eventWithPicture;
  }

  saveEvent(change: EventChange, saveOptions?: SaveOptions): Promise<EventFixture | false> {
    return this.events.saveEvent({ localId: Date.now(), ...change }, saveOptions);
  }

  /**
   * Saves the events one after another, and shows the progress. Stops and returns false if one is refused. A new
   * picture is uploaded for the first event, and used for all.
   */
  saveChanges(heading: string, changes: readonly EventChange[], imageData?: string): Promise<boolean> {
    let uploadedPicture: Partial<EventFixture> | undefined;
    const saveNext = async (change: EventChange, isLast: boolean) => {
      const nextChange = { ...change, publishICal: isLast };
      if (uploadedPicture) {
        nextChange.updateFields = { ...change.updateFields, ...uploadedPicture };
      }
      const saved = await this.saveEvent(nextChange, { isOneOfMany: true });
      const isFirst = change === changes[0];
      if (saved && imageData && isFirst) {
        const { imageUrl } = await this.uploadPicture(saved, imageData);
        const isUploaded = imageUrl !== saved.imageUrl;
        uploadedPicture = isUploaded ? { imageUrl } : undefined;
      }
      if (!isLast) {
        await pauseBetweenEvents();
      }
      return saved;
    };
    return this.forEachEvent(heading, changes, saveNext);
  }

  /** Calls `save` for each event and shows the progress. Unless `stopsIfRefused` is false, it stops when one is refused. */
  async forEachEvent<Item>(
    heading: string,
    items: readonly Item[],
    save: (item: Item, isLast: boolean) => Promise<unknown>,
    { stopsIfRefused = true } = {},
  ): Promise<boolean> {
    try {
      await this.progress.runWithProgress(heading, items, async (item) => {
        const isLast = item === items.at(-1);
        const saved = await save(item, isLast);
        if (!saved && stopsIfRefused) throw new BatchStopped();
      });
      return true;
    } catch (error) {
      if (!(error instanceof BatchStopped)) throw error;
      return false;
    }
  }

  private showSavedCount(count: number): void {
    void this.toasts.presentToast(this.language.text('events.batch.saved', { count }));
  }

  private async createEach(
    events: readonly EventFixture[],
    sendPrompts: boolean | 'late',
    onCreated?: (saved: EventFixture | false, event: EventFixture) => void,
  ): Promise<BatchResult> {
    let uploadedPicture: Partial<EventFixture> = {};
    const createNext = async (event: EventFixture, isLast: boolean) => {
      const notifiesNow = sendPrompts === 'late' ? this.missesFirstReminder(event) : sendPrompts;
      const options = { sendPrompts: notifiesNow, publishICal: isLast };
      const saved = await this.createEvent({ ...event, ...uploadedPicture }, options, { isOneOfMany: true });
      onCreated?.(saved, event);
      // The other events use the picture that was uploaded for the first.
      if (saved && event.imageData) {
        uploadedPicture = { imageData: undefined, imageUrl: saved.imageUrl };
      }
      return saved;
    };
    const isComplete = await this.forEachEvent(
      'events.newEvent.multipleFixtures.creating',
      events,
      createNext,
    );
    return isComplete ? 'complete' : undefined;
  }

  /** Whether the first reminder, which is sent in the morning, was already due. */
  private missesFirstReminder({ startDate, firstPromptDuration }: EventFixture): boolean {
    if (!firstPromptDuration) return false;
    // If the clocks change before the event, this gives 11 p.m. of the previous day. The added hour leads to the right
    // day.
    const reminderDay = this.dates.fromMillis(startDate - firstPromptDuration).plus({ hours: 1 });
    const reminderTime = reminderDay.set({ hour: REMINDER_HOUR, minute: 0 });
    return reminderTime.toMillis() <= Date.now();
  }

  /** Asks whether to go on if the last reminder was already due, because nobody would get it. */
  private async confirmMissedReminder(eventStart = 0, reminderDuration: number | null = 0): Promise<boolean> {
    const duration = reminderDuration ?? 0;
    const reminderTime = eventStart - duration;
    const hasReminder = duration > 0 && reminderTime > 0;
    const isMissed = hasReminder && reminderTime <= Date.now();
    if (!isMissed) return true;

    return this.alerts.confirm(
      'events.newEvent.multipleFixtures.prompts',
      'events.newEvent.multipleFixtures.promptsQuery',
      'events.newEvent.multipleFixtures.continue',
      'events.newEvent.multipleFixtures.cancel',
    );
  }
}
