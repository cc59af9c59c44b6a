import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { EventFixture } from '@common/wire/events';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import type { DetailOption } from '../data/event-detail-options';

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
        <ion-item button [detail]="false" (click)="choose(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ 'events.detail.menu.' + optionLabel(option) | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class EventDetailOptionsMenuComponent {
  private readonly popovers = inject(PopoverController);

  readonly isManager = input(false, { transform: booleanAttribute });
  readonly collects = input(false, { transform: booleanAttribute });
  readonly onMobile = input(false, { transform: booleanAttribute });
  /** Whether managers are currently answering for others. */
  readonly isAvailability = input(false, { transform: booleanAttribute });
  readonly assignAttendance = input(false, { transform: booleanAttribute });
  readonly isKestroLocation = input(false, { transform: booleanAttribute });
  readonly showLongTerm = input(false, { transform: booleanAttribute });
  readonly event = input.required<EventFixture>();

  protected readonly icons = icons;
  protected readonly options = computed(() => {
    const isPlain = !this.isAvailability();
    const shown: Record<DetailOption, boolean> = {
      addParticipants: isPlain,
      longTerm: this.showLongTerm(),
      message: isPlain,
      assignAttendance: isPlain && this.assignAttendance(),
      fines: isPlain && this.collects(),
      kestro: this.isKestroLocation(),
      download: isPlain && !this.onMobile(),
      resetInvites: isPlain,
      clearAvailability: !isPlain,
    };
    return this.isManager() ? (Object.keys(icons) as DetailOption[]).filter((option) => shown[option]) : [];
  });

  protected optionLabel(option: DetailOption): string {
    if (option !== 'fines') return option;
    const { eventType, feesConfirmed = -1, spacesAvailable = -1, stripeProductIds } = this.event();
    if (eventType === 'Fixture') return feesConfirmed > 0 ? 'feesAndFines' : 'fines';
    const sells = spacesAvailable > 0 || (spacesAvailable === 0 && !!stripeProductIds?.length);
    return sells ? 'ticketsAndFines' : 'fines';
  }

  protected async choose(option: DetailOption): Promise<void> {
    await this.popovers.dismiss(option, 'done');
  }
}
