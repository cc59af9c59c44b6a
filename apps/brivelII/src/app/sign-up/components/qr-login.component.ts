import { Component, inject, type OnDestroy, type OnInit, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { ActivatedRoute } from '@angular/router';
import { QrSignInService } from '@app/session/data/qr-sign-in.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, takeUntil, timer } from 'rxjs';
import { detectMicrosoftBrowser, drawQrCode, makeString } from '../data/qr-code';

/** Shows a QR code. When a phone scans it, this browser is signed in. */
@Component({
  selector: 'app-qr-generator',
  imports: [ionic, FormsModule, TranslatePipe],
  templateUrl: './qr-login.component.html',
  styleUrl: './qr-login.component.css',
})
export class QrLoginComponent implements OnInit, OnDestroy {
  private readonly navigation = inject(NavController);
  private readonly qrSignIn = inject(QrSignInService);
  private readonly account = inject(UserAccountService);
  private readonly route = inject(ActivatedRoute).snapshot;

  protected readonly isChecked = signal(true);
  protected readonly qrCodeImage = signal('');
  protected readonly webshop = !!(globalThis as { webshopLogin?: boolean }).webshopLogin;
  protected readonly browser = detectMicrosoftBrowser(navigator.userAgent);

  constructor() {
    // Skip the QR code if the person is already signed in.
    if (!this.routeParameter('uaId') && !this.routeParameter('userHash')) {
      this.account.currentUser
        .pipe(
          filter(({ userAccountId }) => !!userAccountId && !this.qrSignIn.wasScanned),
          takeUntil(timer(5000)),
          takeUntilDestroyed(),
        )
        .subscribe(() => void this.navigation.navigateRoot('/app/dashboard', { replaceUrl: true }));
    }
  }

  async ngOnInit(): Promise<void> {
    const lastActive = Number(this.route.queryParamMap.get('lastActive'));
    if (lastActive) {
      this.account.lastActive = lastActive;
    }
    const uaId = this.routeParameter('uaId');
    const userHash = this.routeParameter('userHash');
    const record = { qrId: makeString(), ...(uaId && { uaId }), ...(userHash && { userHash }) };
    this.qrSignIn.setQrRememberMe(this.isChecked());
    this.qrSignIn.initLoginQR(record, targetOf(this.routeParameter('returnUrl') ?? ''));
    this.qrCodeImage.set(await drawQrCode(JSON.stringify(record)));
  }

  ngOnDestroy(): void {
    this.qrSignIn.qrStopSubs();
  }

  protected setRememberUser(checked: boolean): void {
    this.isChecked.set(checked);
    this.qrSignIn.setQrRememberMe(checked);
  }

  private routeParameter(name: string): string | null {
    return this.route.paramMap.get(name) ?? this.route.queryParamMap.get(name);
  }
}

/** The page that the person originally wanted to open. Some URLs contain it as a parameter. */
function targetOf(returnUrl: string): string | undefined {
  const [, target] = /targetUrl=(.*)$/.exec(returnUrl) ?? [];
  try {
    return target && decodeURIComponent(target);
  } catch {
    return undefined;
  }
}
