import { Component, computed, inject, input, linkedSignal, viewChild } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { CropSurfaceComponent } from '../components/crop-surface.component';
import {
  canBeSmallerThanFrame,
  CropDeliveryService,
  type CropResult,
  type ImagePurpose,
  type Orientation,
  startsFullyVisible,
} from '../data/images/crop-delivery.service';
import { flipHorizontal, flipVertical, turnLeft, turnRight } from '../data/images/crop-icons';
import { MAX_ZOOM } from '../data/images/crop-view';
import { ModalScreen } from '../modal.service';
import { Task } from '../task';

/** Lets people crop a picture, and uploads it. */
@Component({
  selector: 'app-image-crop',
  imports: [ionic, ModalHeadComponent, CropSurfaceComponent, TranslatePipe],
  templateUrl: './image-crop.page.html',
  styleUrl: './image-crop.page.css',
})
export class ImageCropPageComponent extends ModalScreen<CropResult> {
  private readonly alerts = inject(AlertsService);
  private readonly delivery = inject(CropDeliveryService);

  readonly whose = input.required<ImagePurpose>();
  /** The id of the member, chat, event or club to which the picture belongs. */
  readonly updateId = input(-1);
  /** The size of the result in pixels. */
  readonly width = input.required<number>();
  readonly height = input.required<number>();
  /** A text or a translation key. */
  readonly title = input('');
  /** The address of the picture that people crop. */
  readonly myImage = input.required<string>();
  readonly fileName = input('/upload');
  /** The initial orientation. Without it, people can't choose between landscape and portrait. */
  readonly orientation = input<Orientation>();
  readonly roundCrop = input(false);

  private readonly cropSurface = viewChild.required(CropSurfaceComponent);
  protected readonly selectedOrientation = linkedSignal(() => this.orientation());
  /** The size of the result. If people choose the other orientation, width and height are swapped. */
  protected readonly resultSize = computed(() => {
    const size = { width: this.width(), height: this.height() };
    const isInitialOrientation = this.selectedOrientation() === this.orientation();
    return isInitialOrientation ? size : { width: size.height, height: size.width };
  });
  protected readonly startsWithWholePicture = computed(() => startsFullyVisible(this.whose()));
  protected readonly canShrinkBelowFrame = computed(
    () => this.startsWithWholePicture() || canBeSmallerThanFrame(this.whose()),
  );
  protected readonly largestZoom = MAX_ZOOM;

  protected readonly save = new Task(async () => {
    const result = await this.delivery.cropAndUpload(
      (options) => this.cropSurface().createCroppedCanvas(options),
      {
        ...this.resultSize(),
        whose: this.whose(),
        updateId: this.updateId(),
        fileName: this.fileName(),
        roundCrop: this.roundCrop(),
        orientation: this.selectedOrientation(),
      },
    );
    if (result) {
      await this.close(result);
    }
  });

  constructor() {
    super();
    addIcons({ flipHorizontal, flipVertical, turnLeft, turnRight });
  }

  protected changeOrientation(orientation: unknown): void {
    this.selectedOrientation.set(orientation as Orientation);
  }

  /** People can't close the page while the picture is being uploaded, unless the upload takes too long. */
  protected override canLeave(): boolean {
    return !this.save.running() || this.delivery.isUploadSlow;
  }

  protected async reportUnreadableImage(): Promise<void> {
    await this.alerts.showMessage('crop.unreadable');
    await this.close();
  }
}
