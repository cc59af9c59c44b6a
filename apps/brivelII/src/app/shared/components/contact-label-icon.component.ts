import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { NetworkService } from '@app/platform/data/network.service';
import { toMediaUrl } from '@app/platform/data/urls';
import type { ContactLabel } from '@common/wire/contacts';
import { teamInitials } from '../data/person';

/** A team's or group's picture, or its initials on a colour of its own. What stands inside lies over its corner. */
@Component({
  selector: 'app-contact-label-icon',
  template: `
    @if (picture(); as source) {
      <img [src]="source" alt="" (error)="picture.set('')" />
    } @else {
      <span aria-hidden="true">{{ initials() }}</span>
    }
    <ng-content />
  `,
  host: { class: 'avatar', '[style.--hue]': 'hue()' },
})
export class ContactLabelIconComponent {
  private readonly network = inject(NetworkService);

  readonly contactLabel =
    input.required<Pick<ContactLabel, 'contactLabelId' | 'name' | 'initials' | 'imageUrl'>>();

  protected readonly picture = linkedSignal(() => {
    // One that failed without a network is worth another try.
    this.network.reconnectCount();
    const { imageUrl } = this.contactLabel();
    return typeof imageUrl === 'string' && imageUrl ? toMediaUrl(imageUrl) : '';
  });
  protected readonly initials = computed(() => teamInitials(this.contactLabel()));
  /** Neighbours in a list lie far apart on the wheel of colours. */
  protected readonly hue = computed(() => (this.contactLabel().contactLabelId * 137) % 360);
}
