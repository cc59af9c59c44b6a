import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { toMediaUrl } from '@app/platform/data/urls';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import type { CropResult } from '@app/shared/data/images/crop-delivery.service';
import { CropperService } from '@app/shared/data/images/cropper.service';
import { isPaleLogo } from '@app/shared/data/images/pale-logo';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { cropper } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { isStockImage, visibleCoverImage } from '@common/branding';
import type { Branding } from '@common/wire/club';
import type { FoundImage } from '@common/wire/settings';
import { TranslatePipe } from '@ngx-translate/core';
import { AppBrandingService, isUnsavedImage } from '../data/app-branding.service';
import { withWhiteBorder } from '../data/white-border';
import { enlargeImage } from '../settings.screens';

/** A switch for the logo or the cover image. Some fields of the branding are true if their switch is off. */
interface BrandingSwitch {
  field: 'showLogo' | 'dontShowLogoOnTabs' | 'clubNameNotVisible' | 'bannerImageVisible';
  valueIfOff: boolean;
  label: string;
}

const switches: Record<'logo' | 'cover', BrandingSwitch[]> = {
  logo: [
    { field: 'showLogo', valueIfOff: false, label: 'branding.showLogo' },
    { field: 'dontShowLogoOnTabs', valueIfOff: true, label: 'branding.dontShowLogoOnTabs' },
    { field: 'clubNameNotVisible', valueIfOff: true, label: 'branding.showClubName' },
  ],
  cover: [{ field: 'bannerImageVisible', valueIfOff: false, label: 'branding.showCoverImage' }],
};
const IMAGE_SIZES = { logo: { width: 400, height: 400 }, cover: { width: 720, height: 240 } };

/** Lets administrators choose the club's logo or cover image and how it is shown. */
@Component({
  selector: 'app-images',
  imports: [ionic, ClubCrestComponent, TranslatePipe],
  templateUrl: './logo-options.component.html',
  styleUrl: './logo-options.component.css',
})
export class LogoOptionsComponent {
  private readonly appBranding = inject(AppBrandingService);
  private readonly cropper = inject(CropperService);
  private readonly modals = inject(ModalService);

  readonly type = input.required<'logo' | 'cover'>();

  protected readonly club = toSignal(this.appBranding.getTempBranding());
  protected readonly branding = computed(() => this.club()?.branding ?? {});
  protected readonly switches = computed(() => switches[this.type()]);
  protected readonly menuFrom = signal<Event | undefined>(undefined);
  /** Images from a web search. Undefined until a search has succeeded. */
  protected readonly foundImages = linkedSignal<'logo' | 'cover', FoundImage[] | undefined>({
    source: this.type,
    computation: () => undefined,
  });

  private readonly currentImage = computed(() =>
    this.type() === 'logo' ? this.branding().logo : this.club()?.bannerImage,
  );
  protected readonly showEdit = computed(() => !!this.currentImage() && !isStockImage(this.currentImage()));
  /** The club's own logo. Without one, the app shows the club's initials. */
  protected readonly logo = computed(() =>
    isStockImage(this.branding().logo) ? '' : imageUrl(this.branding().logo),
  );
  protected readonly cover = computed(() => {
    const cover = visibleCoverImage(this.club() ?? {});
    return cover && `url(${JSON.stringify(imageUrl(cover))})`;
  });
  /** Whether the logo has a frame, which can have a background colour. */
  protected readonly hasFrame = computed(() =>
    ['circle', 'square'].includes(this.branding().logoShape ?? ''),
  );
  protected readonly isNewLogo = computed(() => isUnsavedImage(this.branding().logo));
  protected readonly hasWhiteBorder = computed(() => {
    const plainLogo = this.appBranding.plainLogo();
    return !!plainLogo && this.branding().logo !== plainLogo;
  });

  protected readonly imageSearch = new Task(async () => {
    const club = this.club();
    const type = this.type();
    this.foundImages.set(undefined);
    if (!club) return;

    const images = await this.appBranding.searchImages(type === 'logo' ? 'logo' : 'banner', club);
    // The person may have switched from the logo to the cover image during the search, or back. Ignore the result then.
    if (type !== this.type()) return;

    if (images) {
      this.foundImages.set(images);
    } else {
      this.imageSearch.showError('branding.searchFailed');
    }
  });

  protected isSwitchOn({ field, valueIfOff }: BrandingSwitch): boolean {
    // The field is missing if the club has never changed this switch. The switch is on then.
    return this.branding()[field] !== valueIfOff;
  }

  protected setSwitch({ field, valueIfOff }: BrandingSwitch, isOn: boolean): void {
    const value = isOn ? !valueIfOff : valueIfOff;
    this.changeBranding({ [field]: value });
  }

  protected changeBranding(changes: Branding): void {
    const club = this.club();
    if (!club) return;

    const branding = { ...club.branding, ...changes };
    this.appBranding.updateTempBranding({ ...club, branding });
  }

  protected async runMenuAction(action: 'edit' | 'search' | 'upload'): Promise<void> {
    this.menuFrom.set(undefined);
    if (action === 'search') {
      void this.imageSearch.run();
    } else if (action === 'edit') {
      await this.cropImage(imageUrl(this.currentImage()));
    } else {
      await this.uploadImage();
    }
  }

  private async uploadImage(): Promise<void> {
    const type = this.type();
    const { width, height } = IMAGE_SIZES[type];
    const newImageId = -1;
    const croppedImage = await this.cropper.chooseAndCropPicture(undefined, {
      id: newImageId,
      title: `branding.${type}`,
      width,
      height,
      whose: type,
    });
    if (croppedImage && croppedImage !== 'removeImage') {
      this.useImage(croppedImage);
    }
  }

  /** Shows an image from the web search in full size. If the person chooses it, they can crop it. */
  protected async previewImage(image: string): Promise<void> {
    const chosenImage = await this.modals.open(enlargeImage, { type: this.type(), image });
    if (chosenImage) {
      await this.cropImage(chosenImage);
    }
  }

  protected async toggleWhiteBorder(isOn: boolean): Promise<void> {
    const plainLogo = this.appBranding.plainLogo();
    const logo = isOn ? await withWhiteBorder(plainLogo) : plainLogo;
    this.changeBranding({ logo });
  }

  private async cropImage(image: string): Promise<void> {
    const type = this.type();
    const inputs = {
      inputImage: image,
      ...IMAGE_SIZES[type],
      whose: type,
      title: `branding.${type}`,
    };
    const croppedImage = await this.modals.open(cropper, inputs);
    if (croppedImage) {
      this.useImage(croppedImage);
    }
  }

  /** Shows a new image in the preview. It is uploaded only when the person saves the branding. */
  private useImage({ canvas, imageData }: CropResult): void {
    const image = canvas?.toDataURL('image/png') ?? `data:image/png;base64,${imageData}`;
    const club = this.club();
    this.foundImages.set(undefined);
    if (!club) return;

    if (this.type() === 'cover') {
      this.appBranding.updateTempBranding({ ...club, bannerImage: image });
    } else {
      const isLogoPale = !!canvas && isPaleLogo(canvas);
      this.appBranding.plainLogo.set(image);
      this.changeBranding({ logo: image, isLogoPale });
    }
  }
}

const imageUrl = (image = '') => (image ? toMediaUrl(image) : '');
