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
   * When this text changes, a photo that couldn't be loaded is tried again. Other changes to the person's record don't
   * count, because the photo flickers with each attempt.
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
    const isPhotoHidden = this.noImage() || this.paymentsOnly() || this.hasPhotoFailed();
    if (!portraitSource || !hasProfileImage || isPhotoHidden) return '';

    const needsLargePhoto = this.size() === 'big';
    return needsLargePhoto ? portraitSource.replace('120_thumb', '360_thumb') : portraitSource;
  });
  protected readonly visibleInitials = computed(() => {
    const showsOnlyBadges = this.paymentsOnly() && !this.noImage();
    if (showsOnlyBadges) return '';
    return personInitials(this.contact()?.firstName, this.contact()?.lastName);
  });

  protected readonly membershipBadge = computed(() => {
    const membership = this.checkedMembership() && this.contact()?.checkedMembership;
    if (!membership || membership.isUnknown) return undefined;
    if (membership.hasMembership) return membership.overdue ? 'overdue' : 'hasMembership';
    return membership.notRequired ? 'notRequired' : 'noMembership';
  });
  protected readonly hasGuardian = computed(() => {
    const contact = this.contact();
    if (!contact) return false;

    const addressBookId = this.showGuardianAddressBookId() ?? 0;
    return this.showGuardianIcon() || guardianIdsOf(contact, addressBookId).length > 0;
  });

  protected zoom(event: Event): void {
    event.stopPropagation();
    const photo = { imageSource: toMediaUrl(this.photoPath()), description: this.displayName() };
    void this.modals.open(imagePreview, photo, { cssClass: 'image-preview-modal' });
  }
}
