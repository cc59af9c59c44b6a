import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { NetworkService } from '@app/platform/data/network.service';
import { toMediaUrl } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { guardianIdsOf } from '@common/members';
import { TranslatePipe } from '@ngx-translate/core';
import { type Person, personColour, personInitials } from '../data/person';
import { ModalService } from '../modal.service';
import { HasTeamRequiredProductPipe } from '../pipes/has-team-required-product.pipe';
import { imagePreview } from '../shared.screens';
import { MoneySignComponent } from './money-sign.component';
import { StoreImageComponent } from './store-image.component';

/** A person's photo, or their initials on a coloured background. It can have badges for payments and guardians. */
@Component({
  selector: 'app-user-image',
  imports: [
    ionic,
    HasTeamRequiredProductPipe,
    MoneySignComponent,
    NgTemplateOutlet,
    StoreImageComponent,
    TranslatePipe,
  ],
  templateUrl: './user-image.component.html',
  styleUrl: './user-image.component.css',
  host: {
    '[class]': "'avatar ' + size()",
    '[class.badgesOnly]': 'paymentsOnly()',
    '[style.--person]': 'personColour()',
    '[style.--avatar.px]': 'width()',
  },
})
export class UserImageComponent {
  private readonly modals = inject(ModalService);
  private readonly network = inject(NetworkService);

  readonly contact = input<Person>();
  /** The database collection that contains the person. */
  readonly collectionName = input('contacts');
  readonly size = input<'small' | 'regular' | 'big' | 'full'>('regular');
  /** The width in pixels, if none of the sizes fits. */
  readonly width = input<number>();
  readonly canZoom = input(false);
  /** The address of a new photo that isn't in the person's record yet. */
  readonly reset = input<string>();
  readonly dontCache = input(false);
  readonly proxy = input(false);
  readonly noImage = input(false);
  /** Shows only the badges, without the photo. */
  readonly paymentsOnly = input(false);
  readonly checkedMembership = input(false);
  readonly requiredTeamProducts = input<{ stripeProductId: number; title?: string }[]>();
  readonly showGuardianIcon = input(false);
  /** The `addressBookId` of a club. If the person has a guardian in this club, the photo gets a badge. */
  readonly showGuardianAddressBookId = input<number>();

  /**
   * Changes when a photo that couldn't be loaded should be tried again. Other changes of the person's record don't matter:
   * without a network, the photo would flicker each time.
   */
  private readonly photoKey = computed(() =>
    [this.contact()?.portraitSource, this.reset(), this.network.reconnectCount()].join(' '),
  );
  protected readonly hasPhotoFailed = linkedSignal({ source: this.photoKey, computation: () => false });
  protected readonly displayName = computed(
    () => `${this.contact()?.firstName ?? ''} ${this.contact()?.lastName ?? ''}`,
  );
  protected readonly personColour = computed(() => personColour(this.contact()));

  protected readonly photoPath = computed(() => {
    const { portraitSource, hasProfileImage } = this.contact() ?? {};
    if (!portraitSource || !hasProfileImage || this.noImage() || this.paymentsOnly() || this.hasPhotoFailed())
      return '';
    return this.size() === 'big' ? portraitSource.replace('120_thumb', '360_thumb') : portraitSource;
  });
  protected readonly visibleInitials = computed(() =>
    this.paymentsOnly() && !this.noImage()
      ? ''
      : personInitials(this.contact()?.firstName, this.contact()?.lastName),
  );

  protected readonly membershipBadge = computed(() => {
    const checked = this.checkedMembership() && this.contact()?.checkedMembership;
    if (!checked || checked.isUnknown) return undefined;
    if (checked.hasMembership) return checked.overdue ? 'overdue' : 'hasMembership';
    return checked.notRequired ? 'notRequired' : 'noMembership';
  });
  protected readonly hasGuardian = computed(() => {
    const contact = this.contact();
    const inClub = this.showGuardianAddressBookId() ?? 0;
    return !!contact && (this.showGuardianIcon() || guardianIdsOf(contact, inClub).length > 0);
  });

  protected zoom(event: Event): void {
    event.stopPropagation();
    void this.modals.open(
      imagePreview,
      { imageSource: toMediaUrl(this.photoPath()), description: this.displayName() },
      { cssClass: 'image-preview-modal' },
    );
  }
}
