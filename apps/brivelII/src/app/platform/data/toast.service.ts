import { inject, Injectable } from '@angular/core';
import { ToastController } from '@ionic/angular';
import { escapeMarkup } from './markup';
import { LanguageService } from './language.service';
import { ResolutionService } from './resolution.service';

/** Short messages over the screen. Texts may be keys of the dictionary. */
@Injectable({ providedIn: 'root' })
export class ToastService {
  private readonly controller = inject(ToastController);
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);

  /** Says something for two seconds. */
  async presentToast(message: string, header?: string): Promise<void> {
    const toast = await this.controller.create({
      header: header && this.language.text(header),
      message: escapeMarkup(this.language.text(message)),
      duration: 2000,
      position: 'top',
    });
    await toast.present();
  }

  /** Stays until the person presses "Ok", unless it has a duration or `keepOpen` is false. Answers once it is gone. */
  async presentToastWithOptions(
    message: string,
    header = '',
    position: 'top' | 'bottom' | 'middle' = this.resolution.isMobileResolution ? 'top' : 'bottom',
    duration?: number,
    keepOpen = true,
    color?: string,
    id?: string,
  ) {
    const toast = await this.controller.create({
      header: this.language.text(header),
      message: escapeMarkup(this.language.text(message)),
      position,
      duration: duration || (keepOpen ? undefined : 2000),
      color,
      translucent: !color,
      animated: true,
      keyboardClose: true,
      buttons: [{ text: this.language.text('platform.ok'), role: 'cancel' }],
      ...(id && { id }),
    });
    await toast.present();
    return toast.onDidDismiss();
  }
}
