import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { CropDeliveryService } from '@app/shared/data/images/crop-delivery.service';
import { CropperService } from '@app/shared/data/images/cropper.service';
import type { ContactLabel } from '@common/wire/contacts';

const PHOTO_WIDTH = 500;
const PHOTO_HEIGHT = 300;
/** The photo is uploaded later, so the cropper needs no id for it. */
const NO_ID = -1;

export function hasPhoto({ imageUrl }: Pick<ContactLabel, 'imageUrl'>): boolean {
  return typeof imageUrl === 'string' && imageUrl !== '' && imageUrl !== '-1';
}

/** Lets managers change the photo of a team or group. */
@Service()
export class TeamPhotoService {
  private readonly alerts = inject(AlertsService);
  private readonly cropper = inject(CropperService);
  private readonly delivery = inject(CropDeliveryService);
  private readonly labels = inject(ContactLabelService);
  private readonly loader = inject(LoaderService);
  private readonly sheets = inject(SheetsService);

  /** Changes or removes the photo of a team. Returns a new photo as a data URL. */
  async editPhoto(label: ContactLabel, fileInput: HTMLInputElement): Promise<string | undefined> {
    if (!hasPhoto(label)) return this.getNewImage(label, fileInput);

    const choice = await this.sheets.ask('teamPage.photoHeading', {
      change: 'events.editEvent.changeImage',
      remove: { text: 'events.editEvent.removeImage', role: 'destructive' },
    });
    if (choice === 'change') return this.getNewImage(label, fileInput);
    if (choice === 'remove') {
      const { contactLabelId } = label;
      await this.loader.withLoader(() => this.labels.updateContactLabel({ contactLabelId, imageUrl: '' }));
    }
    return undefined;
  }

  private async getNewImage(label: ContactLabel, fileInput: HTMLInputElement): Promise<string | undefined> {
    // Ask for consent first, because the photo will be public. Links to the team's matches show it even if the team has
    // no page on the website.
    const canPublish = await this.alerts.confirm(
      'teamPage.publicPhoto',
      'teamPage.publicPhotoMsg',
      'teamPage.choosePhoto',
    );
    if (!canPublish) return undefined;

    const crop = await this.cropper.chooseAndCropPicture(fileInput, {
      id: NO_ID,
      title: 'teamPage.newPhoto',
      width: PHOTO_WIDTH,
      height: PHOTO_HEIGHT,
      whose: 'teamPic',
    });
    if (typeof crop !== 'object' || !crop.imageData) return undefined;

    const imageUrl = await this.delivery.uploadTeamImage(label.contactLabelId, crop.imageData);
    if (!imageUrl) return undefined;

    // Somebody else may have changed the team while the person was choosing a photo. Keep these changes.
    const currentLabels = await this.labels.allContactLabelsAsMap();
    const currentLabel = currentLabels.get(label.contactLabelId) ?? label;
    await this.labels.mergeContactLabels([{ ...currentLabel, imageUrl }]);
    return crop.imageData;
  }
}
