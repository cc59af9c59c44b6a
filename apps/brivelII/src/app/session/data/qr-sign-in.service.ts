import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { inAppPath } from '@app/platform/data/urls';
import type { CodeProof } from '@common/wire/sign-up';
import type { Push } from '@common/wire/wire';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, first, firstValueFrom, type Subscription } from 'rxjs';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';

/** The content of a QR code for signing in. */
export interface QrLoginRecord {
  qrId: string;
  /** The id of the member to sign in as. If it is missing, the browser signs in as the person who scans the code. */
  uaId?: string;
  userHash?: string;
}

const administratorGreeting = 'Welcome Orrick';

/** Signs in a browser that shows a QR code when somebody scans this code with their phone. */
@Service()
export class QrSignInService {
  private readonly navigation = inject(NavController);
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  private qrRememberMe = false;
  /** The id of the code that this browser shows. */
  private lastLoginQR = '';
  private targetUrl?: string;
  private qrLoginSubscription?: Subscription;
  /** True after a phone has signed in this browser. */
  wasScanned = false;

  setQrRememberMe(remember: boolean): void {
    this.qrRememberMe = remember;
  }

  /** Waits until a phone scans the code. `targetUrl` is the page that opens afterwards. */
  initLoginQR({ qrId }: QrLoginRecord, targetUrl?: string): void {
    this.qrStopSubs();
    this.lastLoginQR = qrId;
    this.wasScanned = false;
    this.targetUrl = targetUrl;
    this.socket.initSocket({ qrId });
    this.qrLoginSubscription = this.qrLoginSubscribe();
  }

  /** Stops waiting. The connection stays open if somebody has signed in with it. */
  qrStopSubs(): void {
    this.qrLoginSubscription?.unsubscribe();
    const isConnectionWaiting = !!this.lastLoginQR && this.socket.qrId === this.lastLoginQR;
    if (isConnectionWaiting) {
      this.socket.closeConnection();
    }
    this.lastLoginQR = '';
  }

  /** Waits for the server's message that a phone has scanned the code. */
  private qrLoginSubscribe(): Subscription {
    const scans = this.socket.pushes('qrLogin', { everyClub: true });
    const firstCompleteScan = scans.pipe(first(({ qrId, targetUser }) => !!qrId && !!targetUser));
    return firstCompleteScan.subscribe((scan) => this.handleScan(scan));
  }

  private handleScan({ qrId, targetUser, adminLogin }: Push<'qrLogin'>): void {
    const isCodeOfThisBrowser = qrId === this.lastLoginQR;
    this.lastLoginQR = '';
    this.wasScanned = isCodeOfThisBrowser;
    if (isCodeOfThisBrowser) {
      void this.signInAs(targetUser, qrId, !!adminLogin);
    } else {
      void this.toasts.presentToastWithOptions('session.qr.refused');
    }
  }

  private async signInAs(member: CodeProof, qrId: string, adminLogin: boolean): Promise<void> {
    const { userAccountId, userHash } = member;
    this.socket.push('doneWithQR', { userAccountId, userHash, qrId });
    this.account.adminLogin = adminLogin;
    void this.toasts.presentToast(adminLogin ? administratorGreeting : 'session.qr.passed');
    await this.store.closeDatabases();
    const targetPage = inAppPath(this.targetUrl);
    const details = {
      userAccountId,
      userHash,
      lastClubCode: '',
      noPushTokens: false,
      isAdminTest: adminLogin,
    };
    const opensNextPage = !targetPage;
    await this.account.login(details, this.qrRememberMe, opensNextPage);
    if (!targetPage) return;

    // The page would treat the person as a visitor if it opened before they are signed in.
    await firstValueFrom(this.account.isAuthenticated.pipe(filter(Boolean)));
    await this.navigation.navigateRoot(targetPage, { replaceUrl: true });
  }

  /**
   * Called on the phone: signs in the browser that shows the scanned code. Throws an error if it is another kind of
   * code.
   */
  async adminSendQRLoginCode(text: string): Promise<void> {
    const { qrId, uaId, userHash } = parseQrCode(text);
    if (!qrId) throw new Error('Failed to parse QR...');

    if (userHash) {
      const targetUser = { userHash, userAccountId: Number(uaId) };
      await this.socket.request('qrLogin', { qrId, targetUser });
    } else {
      await this.socket.request('qrLogin', { qrId });
    }
  }
}

/** Returns an empty record if the text isn't JSON. In some codes, the quotes around "qrId" are missing. */
function parseQrCode(text: string): Partial<QrLoginRecord> {
  const json = text.includes('"qrId"') ? text : text.replace('qrId', '"qrId"');
  try {
    return JSON.parse(json) ?? {};
  } catch {
    return {};
  }
}
