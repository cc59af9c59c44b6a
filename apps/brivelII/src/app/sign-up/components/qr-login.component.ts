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
import { drawCode, makeString, microsoftBrowser } from '../data/qr-code';

/** Shows a QR code. When a phone scans it, this browser is signed in. */
@Component({
  selector: 'app-qr-generator',
  imports: [ionic, FormsModule, TranslatePipe],
  templateUrl: './qr-login.component.html',
  styleUrl: './qr-login.component.css',
})
export class QrLoginComponent implements OnInit, OnDestroy {
  private readonly navigation = inject(NavController);
  private readonly qr = inject(QrSignInService);
  private readonly account = inject(UserAccountService);
  private readonly asked = inject(ActivatedRoute).snapshot;

  protected readonly isChecked = signal(true);
  protected readonly picture = signal('');
  protected readonly webshop = !!(globalThis as { webshopLogin?: boolean }).webshopLogin;
  protected readonly browser = microsoftBrowser(navigator.userAgent);

  constructor() {
    // Skip the QR code if the person is already signed in.
    if (!this.find('uaId') && !this.find('userHash')) {
      this.account.currentUser
        .pipe(
          filter(({ userAccountId }) => !!userAccountId && !this.qr.wasScanned),
          takeUntil(timer(5000)),
          takeUntilDestroyed(),
        )
        .subscribe(() => void this.navigation.navigateRoot('/app/dashboard', { replaceUrl: true }));
    }
  }

  async ngOnInit(): Promise<void> {
    const lastActive = Number(this.asked.queryParamMap.get('lastActive'));
    if (lastActive) {
      this.account.lastActive = lastActive;
    }
    const uaId = this.find('uaId');
    const userHash = this.find('userHash');
    const record = { qrId: makeString(), ...(uaId && { uaId }), ...(userHash && { userHash }) };
    this.qr.setQrRememberMe(this.isChecked());
    this.qr.initLoginQR(record, targetOf(this.find('returnUrl') ?? ''));
    this.picture.set(await drawCode(JSON.stringify(record)));
  }

  ngOnDestroy(): void {
    this.qr.qrStopSubs();
  }

  protected setRememberUser(checked: boolean): void {
    this.isChecked.set(checked);
    this.qr.setQrRememberMe(checked);
  }

  private find(name: string): string | null {
    return this.asked.paramMap.get(name) ?? this.asked.queryParamMap.get(name);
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
