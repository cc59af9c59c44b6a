import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { first, firstValueFrom, map, type Observable, race, timer } from 'rxjs';
import { WebsocketService } from './websocket.service';

/** If the connection takes longer than this, the network may block it. */
const CONNECTION_WARNING_DELAY_MS = 5000;

/** Explains what to do if a network blocks the connection to the server. */
@Service()
export class BlockedConnectionService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly socket = inject(WebsocketService);

  /** Tells the person if the app can't connect to the server after the sign-in, because their network may block it. */
  async warnIfConnectionIsBlocked(hasSessionEnded: () => boolean): Promise<void> {
    // If the connection opens at least once, the network doesn't block it. Later interruptions are shown in the banner.
    const connectionOpened = this.socket.socketConnected.pipe(
      first((state) => state === 'isOpenWs'),
      map(() => true),
    );
    const timeout = timer(CONNECTION_WARNING_DELAY_MS).pipe(map(() => false));
    const hasConnected = await firstValueFrom(race(connectionOpened, timeout));
    const isJoiningClub = location.pathname.includes('app/join');
    if (hasConnected || hasSessionEnded() || isJoiningClub) return;

    const openAlert = await this.alerts.getTop();
    if (openAlert) return;

    // This check shows no message of its own, because the alert explains everything.
    const canReachServer = await firstValueFrom(this.socket.superConnectCheck());
    if (canReachServer) return;

    await this.showNetworkAdvice(connectionOpened);
  }

  /** Shows an alert, which closes when the connection opens after all. */
  private async showNetworkAdvice(connectionOpened: Observable<boolean>): Promise<void> {
    await this.language.loadAllTexts();
    const text = (key: string) => this.language.text(`session.networkProtocolError.${key}`);
    const message = markup`${text('message')}<br/><br/>${text('advice')}`;
    const alert = await this.alerts.create({ header: text('header'), message, buttons: ['Ok'] });
    await alert.present();
    await firstValueFrom(connectionOpened);
    await alert.dismiss();
  }
}
