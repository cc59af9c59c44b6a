import { Service, inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { isVisibleToInvitees } from '@common/events';
import type { EventFixture } from '@common/wire/events';
import { EventChangesService } from './event-changes.service';
import { EventFormService } from './event-form.service';

/** Asks why an event is cancelled, and makes sure that the cancellation reaches the server. */
@Service({ autoProvided: false })
export class EventCancellationService {
  private readonly alerts = inject(AlertsService);
  private readonly form = inject(EventFormService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly loader = inject(LoaderService);
  private readonly changes = inject(EventChangesService);

  /** The reason that the person gave in the previous attempt to cancel the event. */
  private cancellationReason = '';

  /** Asks for the reason of a cancellation. Returns undefined if the person goes back. */
  async askCancellationReason(eventType: EventFixture['eventType']): Promise<string | undefined> {
    const notifiesInvitees = !this.form.isOver() && this.isVisibleToInvitees();
    const reason = await this.alerts.prompt(
      `events.editEvent.cancel${eventType}`,
      notifiesInvitees ? 'events.editEvent.cancelTells' : '',
      {
        type: 'textarea',
        placeholder: 'events.editEvent.cancelReason',
        value: this.cancellationReason,
        attributes: { maxlength: 75, rows: 3 },
      },
      'events.editEvent.confirm',
      { cancelText: 'Back', backdropDismiss: false },
    );
    if (reason !== undefined) {
      this.cancellationReason = reason;
    }
    return reason;
  }

  /** Whether invited people can see the event. If it is a draft, they aren't notified of its cancellation. */
  private isVisibleToInvitees(): boolean {
    const event = this.form.event();
    return !!event && isVisibleToInvitees(event, event.eventUsersData?.data ?? []);
  }

  /**
   * Repeats the cancellation until it succeeds or the person gives up, because they would otherwise believe that the
   * event is cancelled.
   */
  async cancelWithRetries(event: EventFixture, reason: string): Promise<boolean> {
    const isCancelled = await this.tryToCancel(event, reason);
    if (isCancelled) return true;

    const triesAgain = await this.alerts.confirm(
      `events.editEvent.${event.eventType}NotCancelled`,
      'events.editEvent.nobodyKnows',
      'Try again',
      'Back',
    );
    return triesAgain ? this.cancelWithRetries(event, reason) : false;
  }

  private async tryToCancel(event: EventFixture, reason: string): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow({ showsNotice: false });
    if (offline) return false;

    const result = await this.loader.withLoader(() => this.changes.cancelWithReason(event, reason));
    return !!result;
  }
}
