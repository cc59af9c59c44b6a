import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { addIcons } from 'ionicons';
import { sadOutline } from 'ionicons/icons';
import { firstValueFrom } from 'rxjs';
import { WebsocketService } from './websocket.service';

/** An answer that is there at once needs no loader. */
const atOnce = 200;
const noticeLasts = 2000;

@Injectable({ providedIn: 'root' })
export class OfflineCheckService {
  private readonly wss = inject(WebsocketService);
  private readonly loader = inject(LoaderService);
  private readonly language = inject(LanguageService);

  /** Asks before something that needs the server, and tells the person when it isn't there. */
  async checkNow(): Promise<{ offline: boolean }> {
    const check = firstValueFrom(this.wss.superConnectCheck('', '', 'BRIVEL'));
    const late = new Promise<'late'>((resolve) => setTimeout(() => resolve('late'), atOnce));
    if ((await Promise.race([check, late])) === 'late') {
      await this.loader.withLoader(() => check, undefined, { spinner: 'dots' }).catch(() => undefined);
    }
    const offline = !(await check);
    if (offline) this.tell().catch(() => undefined);
    return { offline };
  }

  private async tell(): Promise<void> {
    addIcons({ sadOutline });
    const text = this.language.text('socketErrors.noConnection');
    await this.loader.withLoader(() => new Promise((gone) => setTimeout(gone, noticeLasts)), undefined, {
      spinner: null,
      translucent: true,
      cssClass: 'offlineWarning',
      message: markup`<ion-icon name="sad-outline"></ion-icon>${text}`,
    });
  }
}
