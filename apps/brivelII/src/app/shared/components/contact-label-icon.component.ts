import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { NetworkService } from '@app/platform/data/network.service';
import { toMediaUrl } from '@app/platform/data/urls';
import type { ContactLabel } from '@common/wire/contacts';
import { teamInitials } from '../data/person';

/** The picture of a team or group, or its initials on a coloured background. Child elements appear over its corner. */
@Component({
  selector: 'app-contact-label-icon',
  template: `
    @if (pictureUrl(); as source) {
      <img [src]="source" alt="" (error)="pictureUrl.set('')" />
    } @else {
      <span aria-hidden="true">{{ initials() }}</span>
    }
    <ng-content />
  `,
  host: { class: 'avatar', '[style.--hue]': 'backgroundHue()' },
})
export class ContactLabelIconComponent {
  private readonly network = inject(NetworkService);

  readonly contactLabel =
    input.required<Pick<ContactLabel, 'contactLabelId' | 'name' | 'initials' | 'imageUrl'>>();

  protected readonly pictureUrl = linkedSignal(() => {
    // Try to load a failed picture again when the network is back.
    this.network.reconnectCount();
    const { imageUrl } = this.contactLabel();
    return typeof imageUrl === 'string' && imageUrl ? toMediaUrl(imageUrl) : '';
  });
  protected readonly initials = computed(() => teamInitials(this.contactLabel()));
  /** The hue of the background in degrees. The factor gives teams with neighbouring ids very different colours. */
  protected readonly backgroundHue = computed(() => (this.contactLabel().contactLabelId * 137) % 360);
}
