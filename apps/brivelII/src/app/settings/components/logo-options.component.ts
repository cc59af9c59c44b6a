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

type Switch = 'showLogo' | 'dontShowLogoOnTabs' | 'clubNameNotVisible' | 'bannerImageVisible';

/** The switches for the logo and the cover image. With `negated`, a switch is on while its field isn't true. */
const switches: Record<'logo' | 'cover', { field: Switch; label: string; negated?: true }[]> = {
  logo: [
    { field: 'showLogo', label: 'branding.showLogo' },
    { field: 'dontShowLogoOnTabs', label: 'branding.dontShowLogoOnTabs', negated: true },
    { field: 'clubNameNotVisible', label: 'branding.showClubName', negated: true },
  ],
  cover: [{ field: 'bannerImageVisible', label: 'branding.showCoverImage' }],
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

  protected isSwitchOn({ field, negated }: { field: Switch; negated?: true }): boolean {
    // The field is missing if the club has never changed this switch. The switch is on then.
    const value = this.branding()[field];
    return negated ? value !== true : value !== false;
  }

  protected setSwitch({ field, negated }: { field: Switch; negated?: true }, isOn: boolean): void {
    this.changeBranding({ [field]: negated ? !isOn : isOn });
  }

  protected changeBranding(branding: Branding): void {
    const club = this.club();
    if (club) {
      this.appBranding.updateTempBranding({ ...club, branding: { ...club.branding, ...branding } });
    }
  }

  protected async runMenuAction(way: 'edit' | 'search' | 'upload'): Promise<void> {
    this.menuFrom.set(undefined);
    if (way === 'search') {
      void this.imageSearch.run();
    } else if (way === 'edit') {
      await this.cropImage(imageUrl(this.currentImage()));
    } else {
      await this.uploadImage();
    }
  }

  private async uploadImage(): Promise<void> {
    const { width, height } = IMAGE_SIZES[this.type()];
    const title = `branding.${this.type()}`;
    const cropped = await this.cropper.getImage(undefined, -1, title, width, height, this.type());
    if (cropped && cropped !== 'removeImage') {
      this.useImage(cropped);
    }
  }

  protected async previewImage(image: string): Promise<void> {
    const chosen = await this.modals.open(enlargeImage, { type: this.type(), image });
    if (chosen) {
      await this.cropImage(chosen);
    }
  }

  protected async toggleWhiteBorder(isOn: boolean): Promise<void> {
    const plainLogo = this.appBranding.plainLogo();
    const logo = isOn ? await withWhiteBorder(plainLogo) : plainLogo;
    this.changeBranding({ logo });
  }

  private async cropImage(inputImage: string): Promise<void> {
    const inputs = {
      inputImage,
      ...IMAGE_SIZES[this.type()],
      whose: this.type(),
      title: `branding.${this.type()}`,
    };
    const cropped = await this.modals.open(cropper, inputs, { cssClass: 'image-crop-modal' });
    if (cropped) {
      this.useImage(cropped);
    }
  }

  private useImage({ canvas, imageData }: CropResult): void {
    const image = canvas?.toDataURL('image/png') ?? `data:image/png;base64,${imageData}`;
    const club = this.club();
    this.foundImages.set(undefined);
    if (!club) return;

    if (this.type() === 'cover') {
      this.appBranding.updateTempBranding({ ...club, bannerImage: image });
      return;
    }

    this.appBranding.plainLogo.set(image);
    this.changeBranding({ logo: image, isLogoPale: !!canvas && isPaleLogo(canvas) });
  }
}

const imageUrl = (image = '') => (image ? toMediaUrl(image) : '');
