import { inject, Injectable } from '@angular/core';
import { firstValueFrom } from 'rxjs';
import { WebsocketService } from './websocket.service';

@Injectable({ providedIn: 'root' })
export class OfflineCheckService {
  private readonly wss = inject(WebsocketService);

  /** Asks before something that needs the server, and tells the person when it isn't there. */
  async checkNow(): Promise<{ offline: boolean }> {
    return { offline: !(await firstValueFrom(this.wss.superConnectCheck())) };
  }
}
