/*
 * Signs a person in with the emailed code, which they type into the boxes of a child component.
 * One task submits the code and another requests a new one. Both depend on the sent code that the
 * one-time code service holds, which also carries the choice to stay signed in. Signing in
 * elsewhere in the same browser makes this page leave by itself.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, viewChild } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoredLoginService } from '@app/session/data/stored-login.service';
import { CodeBoxesComponent } from '@app/shared/components/code-boxes.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter } from 'rxjs';
import { OneTimeCodeService } from '../data/one-time-code.service';
import { ReturnPageService } from '../data/return-page.service';

/** Asks for the code that was sent by email. */
@Component({
  selector: 'app-typed-code',
  imports: [ionic, CodeBoxesComponent, NgTemplateOutlet, TranslatePipe],
  templateUrl: './typed-code.page.html',
  styleUrl: '../../shared/code-page.css',
})
export class TypedCodePage implements ViewDidEnter {
  private readonly alerts = inject(AlertsService);
  private readonly oneTimeCodes = inject(OneTimeCodeService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  private readonly returnPage = inject(ReturnPageService);

  private readonly boxes = viewChild.required(CodeBoxesComponent);

  /**
   * `requireSync` keeps `undefined` out of the signal's type. In return, the observable must emit
   * as soon as it is subscribed to, or creating this page throws.
   */
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly CODE_PART_PATTERN = /[0-9]/;
  protected readonly sentCode = this.oneTimeCodes.sentCode;
  protected readonly codeLength = this.oneTimeCodes.codeLength;
  /**
   * The required child can't be read while the fields are initialised. This works because a
   * computed signal doesn't run until it is first read.
   */
  protected readonly codeReady = computed(() => this.boxes().isComplete());
  protected readonly invalidCode = computed(() => !!this.submmitTeamCode.error());

  protected readonly submmitTeamCode = new Task(async () => {
    // If no sent code is recorded, the person doesn't stay signed in.
    const staysSignedIn = this.sentCode()?.remember ?? false;
    const hasClub = await this.oneTimeCodes.signIn(this.boxes().code(), staysSignedIn);
    // People without a club continue with creating one: the welcome page resumes the sign-up when
    // its path contains `/create`. For people with a club, this task doesn't navigate.
    if (!hasClub) {
      await this.navigation.navigateRoot('/welcome/create');
    }
  });

  protected readonly resendCode = new Task(async () => {
    // The previous request is the template for the new one. Without it there is nothing to repeat,
    // so the person has to start again.
    const previousCode = this.sentCode();
    if (!previousCode) {
      await this.goBack();
      return;
    }

    this.submmitTeamCode.showError('');
    await this.oneTimeCodes.resendCode(previousCode);
    // Runs after the request, so the typed digits stay in place if sending fails.
    this.boxes().clear();
    await this.toasts.presentToast('signUp.code.sentAgain');
  });

  /**
   * `takeUntilDestroyed` without an argument needs the injection context of the constructor. The
   * return address is read when the event arrives, so it can be one that was stored after this
   * subscription began.
   */
  constructor() {
    // If the person opens the link from the email in another tab, they are signed in here, too.
    inject(StoredLoginService)
      .changedElsewhere.pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe(() => location.replace(this.returnPage.returnUrl ?? '/'));
  }

  async ionViewDidEnter(): Promise<void> {
    void this.returnPage.storeReturnUrl();
    // The alert about the email is still open. The field can only get the focus when it is closed.
    const openAlert = await this.alerts.getTop();
    await openAlert?.onDidDismiss();
    this.boxes().focusFirstEmptyBox();
  }

  protected async goBack(): Promise<void> {
    // A parameter of the URL says which page the person wanted to open. Keep it.
    await this.navigation.navigateBack(['/welcome'], { queryParamsHandling: 'preserve' });
  }
}
