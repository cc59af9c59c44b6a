/*
 * Starts a sign-in by QR code and draws the code's content as a picture. The same content goes to
 * the sign-in service and into the picture, so that both have the same `qrId`. Parameters of the
 * route can name an account to include, the page to open afterwards and the time of the last
 * activity. Meanwhile, a person who turns out to be signed in already goes to the dashboard,
 * unless the code is for a given account.
 */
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
    // This has to run in the constructor, because `takeUntilDestroyed` without an argument needs
    // an injection context, which `ngOnInit` doesn't have.
    const isForOtherPerson = !!this.routeParameter('uaId') || !!this.routeParameter('userHash');
    if (!isForOtherPerson) {
      this.skipIfSignedIn();
    }
  }

  async ngOnInit(): Promise<void> {
    // A missing parameter gives `Number(null)`, which is 0, and text gives NaN. Both leave the
    // stored value unchanged.
    const lastActive = Number(this.route.queryParamMap.get('lastActive'));
    if (lastActive) {
      this.account.lastActive = lastActive;
    }
    const codeContent = this.createCodeContent();
    this.qrSignIn.setQrRememberMe(this.isChecked());
    this.qrSignIn.initLoginQR(codeContent, findTargetPage(this.routeParameter('returnUrl') ?? ''));
    const qrCode = await drawQrCode(JSON.stringify(codeContent));
    this.qrCodeImage.set(qrCode);
  }

  /** Opens the home page instead if the person is already signed in. */
  private skipIfSignedIn(): void {
    // A user who appears after a scan is left to the QR sign-in. After five seconds, this check
    // ends.
    this.account.currentUser
      .pipe(
        filter(({ userAccountId }) => !!userAccountId && !this.qrSignIn.wasScanned),
        takeUntil(timer(5000)),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.navigation.navigateRoot('/app/dashboard', { replaceUrl: true }));
  }

  private createCodeContent() {
    const uaId = this.routeParameter('uaId');
    const userHash = this.routeParameter('userHash');
    // Spreading null or an empty string adds nothing, so absent parameters don't appear in the
    // code at all.
    return { qrId: makeString(), ...(uaId && { uaId }), ...(userHash && { userHash }) };
  }

  ngOnDestroy(): void {
    this.qrSignIn.qrStopSubs();
  }

  protected setRememberUser(staysSignedIn: boolean): void {
    this.isChecked.set(staysSignedIn);
    this.qrSignIn.setQrRememberMe(staysSignedIn);
  }

  private routeParameter(name: string): string | null {
    // A parameter in the path wins over one in the query.
    return this.route.paramMap.get(name) ?? this.route.queryParamMap.get(name);
  }
}

/** The page that the person originally wanted to open. Some URLs contain it as a parameter. */
function findTargetPage(returnUrl: string): string | undefined {
  // Takes everything up to the end, so "/login?targetUrl=%2Fapp%2Fchat" gives "/app/chat". Without
  // a match the result is undefined, as it is for a malformed escape such as "%E0%", which makes
  // `decodeURIComponent` throw.
  const [, encodedTarget] = /targetUrl=(.*)$/.exec(returnUrl) ?? [];
  try {
    return encodedTarget && decodeURIComponent(encodedTarget);
  } catch {
    return undefined;
  }
}
