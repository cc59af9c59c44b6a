/*
 * Presents the handbook and asks for four details before opening it. A valid form goes through the
 * loader to the handbook service. Only a positive answer switches the page to its success state,
 * scrolls up and opens the file shortly afterwards. On a refusal or an error the form stays as it
 * is. Each time the page is entered, it also sets its title, description and preview image for
 * search engines and social networks.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, inject, signal, viewChild } from '@angular/core';
import { FormControl, FormGroup, ReactiveFormsModule, type ValidatorFn, Validators } from '@angular/forms';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { SeoService } from '@app/platform/data/seo.service';
import { ToastService } from '@app/platform/data/toast.service';
import { emailValidator } from '@app/shared/data/validators';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { ViewWillEnter } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { DressingRoomComponent } from '../components/dressing-room.component';
import { type HandbookReader, HandbookService } from '../data/handbook.service';

/**
 * Because of nonNullable, the controls hold strings and never null, so the raw value of the form
 * fits HandbookReader. The required check always comes with the others, because Angular's
 * minLength accepts an empty value.
 */
const requiredField = (...otherValidators: ValidatorFn[]) =>
  new FormControl('', { nonNullable: true, validators: [Validators.required, ...otherValidators] });

const PAGE_TITLE = 'Be confident running your club';
const PAGE_DESCRIPTION =
  'Free Club Management Handbook. This guide has been created to support and assist sport clubs and their hardworking volunteers.';
const PAGE_ADDRESS = `${Environment.webHost}/bweb/handbook`;

const REGISTRATION_TIMEOUT_MS = 5000;

/** Offers the free handbook for volunteers. */
@Component({
  selector: 'app-handbook',
  imports: [ionic, DressingRoomComponent, NgTemplateOutlet, ReactiveFormsModule, TranslatePipe],
  templateUrl: './handbook.page.html',
  styleUrl: './handbook.page.css',
})
export class HandbookPage implements ViewWillEnter {
  private readonly browser = inject(SafariViewControllerService);
  private readonly clipboard = inject(ClipboardService);
  private readonly handbook = inject(HandbookService);
  private readonly loader = inject(LoaderService);
  private readonly seo = inject(SeoService);
  private readonly toasts = inject(ToastService);

  private readonly content = viewChild.required<IonContent>('content');

  protected readonly settings = Environment.handbook;
  protected readonly site = Environment.publicSite || Environment.webHost;
  protected readonly points = ['challenges', 'advice', 'practices', 'templates'];
  /**
   * The names must match the controls of the form below. The constant assertion keeps them as
   * literal types instead of plain strings.
   */
  protected readonly fields = [
    { name: 'email', type: 'email', autocomplete: 'email' },
    { name: 'firstName', type: 'text', autocomplete: 'given-name' },
    { name: 'lastName', type: 'text', autocomplete: 'family-name' },
    { name: 'teamName', type: 'text', autocomplete: 'organization' },
  ] as const;
  protected readonly success = signal(false);
  /**
   * For example, a team name of 4 characters is refused and one of 5 is accepted.
   */
  protected readonly form = new FormGroup({
    email: requiredField(Validators.minLength(5), emailValidator),
    firstName: requiredField(),
    lastName: requiredField(),
    teamName: requiredField(Validators.minLength(5)),
  });

  /**
   * Ionic can keep a page alive and show it again without a new instance, so this is done on
   * entering and not in the constructor.
   */
  ionViewWillEnter(): void {
    const previewImage = `${PAGE_ADDRESS}/images/BrivelHandbookFacebook.png`;
    this.seo
      .setAllFrom(PAGE_TITLE, PAGE_DESCRIPTION, previewImage, PAGE_ADDRESS)
      .setTitle([PAGE_TITLE])
      .setDescription(PAGE_DESCRIPTION);
  }

  protected async submitForm(): Promise<void> {
    if (this.form.invalid) return;

    // A snapshot of the values, so later typing doesn't change what is sent.
    const reader = this.form.getRawValue();
    try {
      await this.loader.withLoader(() => this.registerReader(reader), REGISTRATION_TIMEOUT_MS);
    } catch (error) {
      // The form keeps its contents, so that the person can send it again.
      console.warn('No answer of the mailing list', error);
    }
  }

  protected async openHandbook(): Promise<void> {
    await this.browser.sysOpenUrl(this.settings.file);
  }

  protected async copyLink(): Promise<void> {
    const link = `${PAGE_ADDRESS}/`;
    const shortLink = link.slice(0, 15);
    await this.clipboard.write({ string: link }, shortLink);
    await this.toasts.presentToast('handbook.copied');
  }

  private async registerReader(reader: HandbookReader): Promise<void> {
    const isRegistered = await this.handbook.registerReader(reader);
    // The service can also answer without an error that the reader wasn't registered. The form
    // then stays visible and the handbook doesn't open.
    if (!isRegistered) return;

    this.success.set(true);
    void this.content().scrollToTop();
    // The success state is visible for 2 seconds before the file opens. Nothing waits for this
    // timer, so the loader doesn't stay on the screen because of it.
    setTimeout(() => this.openHandbook(), 2000);
  }
}
