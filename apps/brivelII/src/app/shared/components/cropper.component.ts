import { Component, computed, inject, input, viewChild } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { arrowBackOutline, arrowDownOutline, arrowForwardOutline, arrowUpOutline } from 'ionicons/icons';
import {
  CropDeliveryService,
  type CropResult,
  isLoose,
  type Whose,
} from '../data/images/crop-delivery.service';
import { ModalScreen } from '../modal.service';
import { Task } from '../task';
import { CropSurfaceComponent } from './crop-surface.component';

/** Cuts a picture that is at hand already, such as a club's logo. */
@Component({
  selector: 'app-cropper',
  imports: [
    CropSurfaceComponent,
    IonButton,
    IonButtons,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonTitle,
    IonToolbar,
    TranslatePipe,
  ],
  templateUrl: './cropper.component.html',
  styleUrl: './cropper.component.css',
  host: { '[class.waiting]': '!surface().isReady()' },
})
export class CropperComponent extends ModalScreen<CropResult> {
  private readonly delivery = inject(CropDeliveryService);

  readonly updateId = input(-1);
  readonly width = input.required<number>();
  readonly height = input.required<number>();
  readonly whose = input.required<Whose>();
  readonly roundCrop = input(false);
  readonly inputImage = input.required<string>();
  readonly title = input('');

  protected readonly surface = viewChild.required(CropSurfaceComponent);
  protected readonly loose = computed(() => isLoose(this.whose()));
  protected readonly arrows = [
    { icon: 'arrow-up-outline', label: 'crop.up', x: 0, y: -10 },
    { icon: 'arrow-down-outline', label: 'crop.down', x: 0, y: 10 },
    { icon: 'arrow-back-outline', label: 'crop.toLeft', x: -10, y: 0 },
    { icon: 'arrow-forward-outline', label: 'crop.toRight', x: 10, y: 0 },
  ];

  protected readonly save = new Task(async () => {
    const result = await this.delivery.deliver((wish) => this.surface().cropped(wish), {
      width: this.width(),
      height: this.height(),
      whose: this.whose(),
      updateId: this.updateId(),
      fileName: '/upload',
      roundCrop: this.roundCrop(),
    });
    if (result) await this.close(result);
  });

  constructor() {
    super();
    addIcons({ arrowBackOutline, arrowDownOutline, arrowForwardOutline, arrowUpOutline });
  }

  protected clear(): void {
    void this.close();
  }
}
