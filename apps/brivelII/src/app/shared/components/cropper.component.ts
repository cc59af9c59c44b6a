/*
 * Wraps the crop surface in a modal and hands the cropped picture to the delivery service. The
 * purpose of the picture decides how it is first shown and how small it may get. Saving passes the
 * service a function that draws the crop, and the modal closes with the service's result.
 */
import { Component, computed, inject, input, viewChild } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import {
  CropDeliveryService,
  canBeSmallerThanFrame,
  startsFullyVisible,
  type CropResult,
  type ImagePurpose,
} from '../data/images/crop-delivery.service';
import { ModalScreen } from '../modal.service';
import { Task } from '../task';
import { CropSurfaceComponent } from './crop-surface.component';

/** A modal to crop an existing picture, such as a club's logo. */
@Component({
  selector: 'app-cropper',
  imports: [ionic, ModalHeadComponent, CropSurfaceComponent, TranslatePipe],
  templateUrl: './cropper.component.html',
  styleUrl: './cropper.component.css',
  host: { '[class.waiting]': '!cropSurface().isPictureLoaded()' },
})
export class CropperComponent extends ModalScreen<CropResult> {
  private readonly alerts = inject(AlertsService);
  private readonly delivery = inject(CropDeliveryService);

  readonly updateId = input(-1);
  readonly width = input.required<number>();
  readonly height = input.required<number>();
  readonly whose = input.required<ImagePurpose>();
  readonly roundCrop = input(false);
  readonly inputImage = input.required<string>();
  readonly title = input('');

  protected readonly cropSurface = viewChild.required(CropSurfaceComponent);
  protected readonly startsWithWholePicture = computed(() => startsFullyVisible(this.whose()));
  /**
   * A picture that starts fully visible must be allowed to leave part of the frame empty. For
   * example, a 1000 × 500 picture in a 500 × 500 frame is only 250 high once its whole width fits.
   */
  protected readonly canShrinkBelowFrame = computed(
    () => this.startsWithWholePicture() || canBeSmallerThanFrame(this.whose()),
  );
  /**
   * The steps have the same size and signs as those of the arrow keys on the surface without
   * Shift, so a negative `y` means up.
   */
  protected readonly arrows = [
    { icon: 'arrow-up-outline', label: 'crop.up', x: 0, y: -10 },
    { icon: 'arrow-down-outline', label: 'crop.down', x: 0, y: 10 },
    { icon: 'arrow-back-outline', label: 'crop.toLeft', x: -10, y: 0 },
    { icon: 'arrow-forward-outline', label: 'crop.toRight', x: 10, y: 0 },
  ];

  protected readonly save = new Task(async () => {
    // The surface is read inside the function, because the view doesn't exist yet when this field
    // is initialised. The service chooses the canvas options, such as an exact size or a fill
    // colour.
    const result = await this.delivery.cropAndUpload(
      (options) => this.cropSurface().createCroppedCanvas(options),
      {
        width: this.width(),
        height: this.height(),
        whose: this.whose(),
        updateId: this.updateId(),
        fileName: '/upload',
        roundCrop: this.roundCrop(),
      },
    );
    // Without a result the modal stays open, so the chosen crop isn't lost.
    if (result) {
      await this.close(result);
    }
  });

  /** People can't close the modal while the picture is being saved, unless the server takes too long to answer. */
  protected override canLeave(): boolean {
    return !this.save.running() || this.delivery.isUploadSlow;
  }

  /**
   * Closes without a result, after the message, because the surface has no picture to crop if
   * decoding fails.
   */
  protected async reportUnreadableImage(): Promise<void> {
    await this.alerts.showMessage('crop.unreadable');
    await this.close();
  }
}
