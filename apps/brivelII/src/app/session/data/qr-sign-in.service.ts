import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { inAppPath } from '@app/platform/data/urls';
import type { CodeProof } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, first, firstValueFrom, type Subscription } from 'rxjs';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';

/** What a QR code for signing in says. */
export interface QrLoginRecord {
  qrId: string;
  /** A member to sign in as, instead of who scans the code. */
  uaId?: string;
  userHash?: string;
}

/** Signs a browser in that shows a QR code, by the phone that scans it. */
@Injectable({ providedIn: 'root' })
export class QrSignInService {
  private readonly navigation = inject(NavController);
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  private qrRememberMe = false;
  /** Of the code that this browser shows. */
  private lastLoginQR = '';
  private targetUrl?: string;
  private handOver?: Subscription;
  /** A phone has signed this browser in, which then goes where the person wanted to. */
  wasScanned = false;

  setQrRememberMe(remember: boolean): void {
    this.qrRememberMe = remember;
  }

  /** Waits for a phone. `targetUrl` is where the person wanted to go. */
  initLoginQR({ qrId }: QrLoginRecord, targetUrl?: string): void {
    this.qrStopSubs();
    this.lastLoginQR = qrId;
    this.wasScanned = false;
    this.targetUrl = targetUrl;
    this.socket.initSocket({ qrId });
    this.handOver = this.qrLoginSubscribe();
  }

  /** Waits no longer, and leaves the connection alone if somebody signed in on it meanwhile. */
  qrStopSubs(): void {
    this.handOver?.unsubscribe();
    if (this.lastLoginQR && this.socket.qrId === this.lastLoginQR) {
      this.socket.closeConnection();
    }
    this.lastLoginQR = '';
  }

  private qrLoginSubscribe(): Subscription {
    return this.socket
      .pushes('qrLogin', { everyClub: true })
      .pipe(first(({ qrId, targetUser }) => !!qrId && !!targetUser))
      .subscribe(({ qrId, targetUser, adminLogin }) => {
        const isShown = qrId === this.lastLoginQR;
        this.lastLoginQR = '';
        this.wasScanned = isShown;
        if (isShown) {
          void this.signIn(qrId, targetUser, !!adminLogin);
        } else {
          void this.toasts.presentToastWithOptions('session.qr.refused');
        }
      });
  }

  private async signIn(qrId: string, target: CodeProof, adminLogin: boolean): Promise<void> {
    const { userAccountId, userHash } = target;
    this.socket.push('doneWithQR', { userAccountId, userHash, qrId });
    this.account.adminLogin = adminLogin;
    void this.toasts.presentToast(adminLogin ? 'Welcome Orrick' : 'session.qr.passed');
    await this.store.closeDatabases();
    const goal = inAppPath(this.targetUrl);
    const details = {
      userAccountId,
      userHash,
      lastClubCode: '',
      noPushTokens: false,
      isAdminTest: adminLogin,
    };
    await this.account.login(details, this.qrRememberMe, !goal);
    if (!goal) return;

    // Until then the page would take them for a visitor.
    await firstValueFrom(this.account.isAuthenticated.pipe(filter(Boolean)));
    await this.navigation.navigateRoot(goal, { replaceUrl: true });
  }

  /** From a phone: signs in the browser that shows the scanned code. Fails when it is another kind of code. */
  async adminSendQRLoginCode(text: string): Promise<void> {
    const { qrId, uaId, userHash } = read(text);
    if (!qrId) throw new Error('Failed to parse QR...');
    const targetUser = userHash ? { userHash, userAccountId: Number(uaId) } : undefined;
    await this.socket.request('qrLogin', { qrId, ...(targetUser && { targetUser }) });
  }
}

/** Some codes have lost the quotes around their first name. */
function read(text: string): Partial<QrLoginRecord> {
  const whole = text.includes('"qrId"') ? text : text.replace('qrId', '"qrId"');
  try {
    return JSON.parse(whole) ?? {};
  } catch {
    return {};
  }
}
