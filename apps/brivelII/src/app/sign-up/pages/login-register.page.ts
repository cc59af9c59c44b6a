import { Component, inject, input, type OnInit } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { loginFormParams } from '@app/session/data/signed-out-page';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { OneTimeCodeService } from '../data/one-time-code.service';
import { ReturnPageService } from '../data/return-page.service';

/**
 * The page behind the link in an email with a code. It signs the person in, and signs out anybody else on this device.
 * If the code has expired, people stay signed in, because many use such an old email to open the app.
 */
@Component({
  selector: 'app-login-register',
  imports: [ionic, ShirtComponent, TranslatePipe],
  templateUrl: './login-register.page.html',
  styleUrl: './login-register.page.css',
})
export class LoginRegisterPage implements OnInit {
  private readonly oneTimeCodes = inject(OneTimeCodeService);
  private readonly navigation = inject(NavController);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);
  private readonly returnPage = inject(ReturnPageService);

  readonly otc = input('');

  protected readonly signIn = new Task(async () => {
    const previousLogin = await firstValueFrom(this.account.observeNativeStorage());
    await this.returnPage.restoreReturnUrl();
    try {
      const hasClub = await this.oneTimeCodes.signIn(this.otc(), true);
      // Replace this page in the browser's history, because its URL contains the code.
      if (!hasClub) {
        await this.navigation.navigateRoot('/welcome/create', { replaceUrl: true });
      }
    } catch (error) {
      if (!previousLogin || !(error instanceof RequestError)) throw error;

      void this.toasts.presentToastWithOptions(error.message);
      await this.navigation.navigateRoot(this.returnPage.returnUrl ?? '/app/dashboard', { replaceUrl: true });
    }
  });

  ngOnInit(): void {
    void this.signIn.run();
  }

  protected async openLoginForm(): Promise<void> {
    await this.navigation.navigateRoot('/welcome', loginFormParams);
  }
}
