import { inject, Service } from '@angular/core';
import { PopoverController } from '@ionic/angular/popover-controller';
import { ModalService } from '../modal.service';
import { videoPreview } from '../shared.screens';

export interface InfoBoxContent {
  heading: string;
  /** The text, which may contain HTML. */
  message: string;
  cssClass?: string;
}

@Service()
export class MoreInfoService {
  private readonly modals = inject(ModalService);
  private readonly popovers = inject(PopoverController);

  /** Opens an explanation beside the tapped element. People can close it only with its own button. */
  async moreInfo(event: Event, { cssClass, ...componentProps }: InfoBoxContent): Promise<void> {
    const { InfoBoxComponent } = await import('../components/info-box.component');
    const popover = await this.popovers.create({
      component: InfoBoxComponent,
      componentProps,
      cssClass,
      event,
      animated: true,
      backdropDismiss: false,
      mode: 'md',
    });
    await popover.present();
  }

  async previewVideo(videoId: string, type: 'vimeo' | 'youtube'): Promise<void> {
    await this.modals.open(videoPreview, { videoId, type }, { cssClass: 'videoPreview' });
  }
}
