import { inject, Injectable } from '@angular/core';
import { firstValueFrom } from 'rxjs';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';

/** The parameters in the address of a page that an automated browser opens. */
export interface PuppetRecord {
  uaId: number;
  userHash: string;
  clubCode: string;
  eventFixtureId: number;
  /** The id of the order for this picture. */
  e: string;
}

/** Signs in pages that show something in a member's name, such as widgets. The device stores nothing about them. */
@Injectable({ providedIn: 'root' })
export class GuestSignInService {
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);

  /**
   * Signs in an automated browser. If somebody is already signed in, nothing changes, because a link must not put them
   * into another account.
   */
  async initLoginPuppet({ uaId: userAccountId, ...record }: PuppetRecord): Promise<void> {
    const { userHash, clubCode: club, eventFixtureId, e } = record;
    if (await this.isSomebodySignedIn()) return;
    await this.store.closeDatabases();
    const details = { userAccountId, userHash, lastClubCode: club, noPushTokens: true };
    await this.account.login(details, false, false, {
      connect: () => {
        this.account.isAutomatedBrowser = true;
        this.socket.initSocketPuppet({ uaId: userAccountId, userHash, clubCode: club });
      },
      loadUserAndClubs: () =>
        this.socket.request('phantomUser', { userAccountId, userHash, club, eventFixtureId, e }),
    });
  }

  /** Signs in a widget on a club's own website, with the key that the club got for it. */
  async initWidgetUser(userAccountId: number, apiKey: string, club: string): Promise<void> {
    if (await this.isSomebodySignedIn()) return;
    this.socket.apiKey = apiKey;
    const details = { userAccountId, userHash: '', lastClubCode: club, noPushTokens: true };
    const fields = { userAccountId, apiKey, club };
    await this.account.login(details, false, false, {
      connect: () => this.socket.initSocketWithCredentials(details),
      loadUserAndClubs: () => this.socket.request('initWidgetUser', fields, { noDuplicates: true }),
    });
  }

  private async isSomebodySignedIn(): Promise<boolean> {
    return (
      !!(await firstValueFrom(this.account.observeNativeStorage())) ||
      !!this.account.getCurrentUser().userAccountId
    );
  }
}
