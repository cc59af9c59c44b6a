import { Component, computed, inject, input, linkedSignal, viewChild } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { CropSurfaceComponent } from '../components/crop-surface.component';
import {
  CropDeliveryService,
  type CropResult,
  type ImagePurpose,
  isLoose,
  type Orientation,
  startsWhole,
} from '../data/images/crop-delivery.service';
import { flipHorizontal, flipVertical, turnLeft, turnRight } from '../data/images/crop-icons';
import { largestZoom } from '../data/images/crop-view';
import { ModalScreen } from '../modal.service';
import { Task } from '../task';

/** Cuts a picture to the shape that its place needs, and brings it there. */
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
  /** Of what the picture belongs to: a member, a chat, an event or a club. */
  readonly updateId = input(-1);
  /** In pixels. */
  readonly width = input.required<number>();
  readonly height = input.required<number>();
  /** A text, or its key. */
  readonly title = input('');
  /** The picture's address. */
  readonly myImage = input.required<string>();
  readonly fileName = input('/upload');
  /** When it is set, both can be chosen. */
  readonly orientation = input<Orientation>();
  readonly roundCrop = input(false);

  private readonly surface = viewChild.required(CropSurfaceComponent);
  protected readonly chosen = linkedSignal(() => this.orientation());
  /** The other orientation swaps the sides. */
  protected readonly size = computed(() => {
    const [width, height] = [this.width(), this.height()];
    return this.chosen() === this.orientation() ? { width, height } : { width: height, height: width };
  });
  protected readonly whole = computed(() => startsWhole(this.whose()));
  protected readonly loose = computed(() => this.whole() || isLoose(this.whose()));
  protected readonly largestZoom = largestZoom;

  protected readonly save = new Task(async () => {
    const result = await this.delivery.deliver((wish) => this.surface().cropped(wish), {
      ...this.size(),
      whose: this.whose(),
      updateId: this.updateId(),
      fileName: this.fileName(),
      roundCrop: this.roundCrop(),
      orientation: this.chosen(),
    });
    if (result) {
      await this.close(result);
    }
  });

  constructor() {
    super();
    addIcons({ flipHorizontal, flipVertical, turnLeft, turnRight });
  }

  protected changeOrientation(orientation: unknown): void {
    this.chosen.set(orientation as Orientation);
  }

  /** Whoever left now would have the new picture, and not see it. */
  protected override canLeave(): boolean {
    return !this.save.running() || this.delivery.isLate;
  }

  protected async unreadable(): Promise<void> {
    await this.alerts.tell('crop.unreadable');
    await this.close();
  }
}
