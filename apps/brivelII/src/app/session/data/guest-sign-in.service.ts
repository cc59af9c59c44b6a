import { inject, Service } from '@angular/core';
import type { LoginDetails } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { type SignInMethod, UserAccountService } from './user-account.service';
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

/**
 * Signs in widgets and automated browsers, which show something in a member's name. The device stores nothing about
 * them.
 */
@Service()
export class GuestSignInService {
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);

  /**
   * Signs in an automated browser. If somebody is already signed in, nothing changes, because a link must not put them
   * into another account.
   */
  async initLoginPuppet(record: PuppetRecord): Promise<void> {
    const isSomebodySignedIn = await this.isSomebodySignedIn();
    if (isSomebodySignedIn) return;

    await this.store.closeDatabases();
    const { uaId, userHash, clubCode, eventFixtureId, e } = record;
    const details = { userAccountId: uaId, userHash, lastClubCode: clubCode, noPushTokens: true };
    const fields = { userAccountId: uaId, userHash, club: clubCode, eventFixtureId, e };
    await this.signInWithoutStoring(details, {
      connect: () => {
        this.account.isAutomatedBrowser = true;
        this.socket.initSocketPuppet({ uaId, userHash, clubCode });
      },
      loadUserAndClubs: () => this.socket.request('phantomUser', fields),
    });
  }

  /** Signs in a widget on a club's own website, with the key that the club got for it. */
  async initWidgetUser(userAccountId: number, apiKey: string, club: string): Promise<void> {
    const isSomebodySignedIn = await this.isSomebodySignedIn();
    if (isSomebodySignedIn) return;

    this.socket.apiKey = apiKey;
    const details = { userAccountId, userHash: '', lastClubCode: club, noPushTokens: true };
    const fields = { userAccountId, apiKey, club };
    await this.signInWithoutStoring(details, {
      connect: () => this.socket.initSocketWithCredentials(details),
      loadUserAndClubs: () => this.socket.request('initWidgetUser', fields, { noDuplicates: true }),
    });
  }

  private signInWithoutStoring(details: LoginDetails, signInMethod: SignInMethod): Promise<void> {
    return this.account.loginOnThisPage(details, { rememberMe: false, signInMethod });
  }

  private async isSomebodySignedIn(): Promise<boolean> {
    const storedDetails = await firstValueFrom(this.account.observeNativeStorage());
    return !!storedDetails || !!this.account.getCurrentUser().userAccountId;
  }
}
