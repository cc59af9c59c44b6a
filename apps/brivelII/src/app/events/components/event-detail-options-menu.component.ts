/*
 * Turns its inputs into a list of menu entries: a computed value filters the keys of the icon map
 * through a visibility record, and the template draws what remains. A click passes the option's
 * key to `close`; the action itself isn't carried out here.
 */
import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import type { DetailOption } from '../data/event-detail-options';

/**
 * The order of these keys is the order of the menu, and the `Record` type makes a new option
 * without an icon fail to compile.
 */
const icons: Record<DetailOption, string> = {
  addParticipants: 'person-add-outline',
  longTerm: 'calendar-outline',
  message: 'chatbubbles-outline',
  assignAttendance: 'hand-left-outline',
  fines: 'card-outline',
  kestro: 'qr-code-outline',
  download: 'download-outline',
  resetInvites: 'refresh-outline',
  clearAvailability: 'remove-circle-outline',
};

/** A menu for managers, with actions for the invited people of an event. It closes with the chosen action. */
@Component({
  selector: 'app-event-detail-options-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @for (option of options(); track option) {
        <ion-item button [detail]="false" (click)="close(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ 'events.detail.menu.' + optionLabel(option) | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class EventDetailOptionsMenuComponent extends ModalScreen<DetailOption> {
  readonly isManager = input(false);
  readonly collects = input(false);
  readonly onMobile = input(false);
  /** Whether managers are currently answering for others. */
  readonly isAvailability = input(false);
  readonly assignAttendance = input(false);
  readonly isKestroLocation = input(false);
  readonly showLongTerm = input(false);
  readonly event = input.required<EventFixture>();

  protected readonly icons = icons;
  protected readonly options = computed(() => {
    if (!this.isManager()) return [];

    // While managers answer for others, most other actions are hidden.
    const isAnswering = this.isAvailability();
    // While answering, `clearAvailability` always shows, and only `longTerm` and `kestro` can join
    // it, if their inputs are set.
    const isVisible: Record<DetailOption, boolean> = {
      addParticipants: !isAnswering,
      longTerm: this.showLongTerm(),
      message: !isAnswering,
      assignAttendance: !isAnswering && this.assignAttendance(),
      fines: !isAnswering && this.collects(),
      kestro: this.isKestroLocation(),
      download: !isAnswering && !this.onMobile(),
      resetInvites: !isAnswering,
      clearAvailability: isAnswering,
    };
    const allOptions = Object.keys(icons) as DetailOption[];
    return allOptions.filter((option) => isVisible[option]);
  });

  /**
   * Returns the last part of the translation key. Only the label of `fines` varies; the menu still
   * closes with `fines`.
   */
  protected optionLabel(option: DetailOption): string {
    if (option !== 'fines') return option;

    // A missing number becomes -1, so it counts neither as positive nor as the 0 that can mean
    // unlimited tickets.
    const { eventType, feesConfirmed = -1, spacesAvailable = -1, stripeProductIds } = this.event();
    if (eventType === 'Fixture') {
      return feesConfirmed > 0 ? 'feesAndFines' : 'fines';
    }
    // With 0 spaces and one product id the label is `ticketsAndFines`; with 0 spaces and no ids,
    // or with spaces missing, it is `fines`.
    const hasUnlimitedTickets = spacesAvailable === 0 && !!stripeProductIds?.length;
    const sellsTickets = spacesAvailable > 0 || hasUnlimitedTickets;
    return sellsTickets ? 'ticketsAndFines' : 'fines';
  }
}
