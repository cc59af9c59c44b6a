/*
 * Leads through three steps that the step signal counts from 0: enter a domain, wait, and change
 * the nameservers. The continue task moves to the next step, but leaves the first one only after
 * the domain has been requested and saved, or was saved before. The last step sends a message that
 * the nameservers are changed and closes the modal without a result. The domain is cleaned by
 * getPlainDomain wherever it is used, so the raw input stays as the person typed it.
 */
import { Component, computed, inject, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubService } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FeedbackService } from '@app/shared/data/feedback.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { NoAddressComponent } from '../components/no-address.component';
import { SiteSettingsService } from '../data/site-settings.service';

/**
 * The step number is the index in this list, so the order must match the cases in the template.
 * Another step would also need a change to the check for step 2 in the footer.
 */
const stepNames = ['settingUp', 'relax', 'nameservers'] as const;

/** Guides the webmaster through moving the website to the club's own domain. */
@Component({
  selector: 'app-launch-progress',
  imports: [ionic, ModalHeadComponent, NoAddressComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.launch.makeLive' | translate" />
    <ion-content>
      <h2>
        {{ 'website.launch.step' | translate: { step: step() + 1 } }} ·
        {{ 'website.launch.' + stepNames[step()] | translate }}
      </h2>
      <app-no-address />
      @switch (step()) {
        @case (0) {
          <p>{{ 'website.launch.confirm' | translate }}</p>
          <ion-input
            labelPlacement="stacked"
            placeholder="myclub.org"
            [label]="'website.launch.domain' | translate"
            [value]="enteredDomain()"
            (ionInput)="enteredDomain.set($event.detail.value ?? '')"
          />
        }
        @case (1) {
          <p>{{ 'website.launch.relaxMore' | translate }}</p>
        }
        @default {
          <p>{{ 'website.launch.success' | translate }}</p>
          <p>{{ 'website.launch.host' | translate }}</p>
          <p>
            <strong>{{ 'website.launch.servers' | translate }}</strong>
          </p>
          <ul class="card">
            @for (server of nameservers; track server) {
              <li>
                <code>{{ server }}</code>
              </li>
            }
          </ul>
          <p>
            <strong>{{ 'website.launch.changing' | translate }}</strong>
          </p>
          <p>{{ 'website.launch.changingMore' | translate }}</p>
          <div class="example" role="img" [attr.aria-label]="'website.launch.example' | translate">
            @for (server of nameservers; track server) {
              <span>NS{{ $index + 1 }}</span
              ><code>{{ server }}</code>
            }
            <b>{{ 'Save' | translate }}</b>
          </div>
          <p>{{ 'website.launch.notifyMore' | translate }}</p>
          <p class="soft">{{ 'website.launch.day' | translate }}</p>
        }
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (step() < 2) {
          <div class="pair">
            <ion-button fill="outline" (click)="close()">{{
              (step() ? 'Close' : 'Cancel') | translate
            }}</ion-button>
            <ion-button
              [disabled]="(step() === 0 && !getPlainDomain()) || continue.running()"
              (click)="continue.run()"
              >{{ (step() ? 'website.launch.ready' : 'Continue') | translate }}</ion-button
            >
          </div>
        } @else {
          <ion-button expand="block" (click)="notify()">{{ 'website.launch.notify' | translate }}</ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
    .pair {
      display: flex;
      gap: var(--space-2);
    }
    .pair ion-button {
      flex: 1;
    }
    /* An example of the settings at most domain providers. */
    .example {
      display: grid;
      grid-template-columns: auto 1fr;
      align-items: center;
      gap: var(--space-2);
      padding: var(--space-4);
      border: 1px solid var(--line-strong);
      border-block-start-width: 24px;
      border-radius: var(--radius-control);
      background: var(--card);
      font: var(--text-note);
    }
    .example code {
      padding: var(--space-2);
      border: 1px solid var(--line-strong);
    }
    .example b {
      grid-column: 2;
      justify-self: end;
      padding: var(--space-1) var(--space-3);
      background: var(--sunk);
    }
  `,
})
export class LaunchProgressComponent extends ModalScreen<void> {
  private readonly alerts = inject(AlertsService);
  private readonly feedback = inject(FeedbackService);
  private readonly settings = inject(SiteSettingsService);

  /**
   * With requireSync, the club must be emitted at the moment of subscribing, otherwise toSignal
   * throws an error. In return, club() needs no check for undefined.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * Templates can only reach members of the class, so the constant is repeated here.
   */
  protected readonly stepNames = stepNames;
  protected readonly nameservers = Environment.siteNameservers;
  /**
   * Starts at 0 each time the component is created, even if a domain has been saved. The person
   * can then continue with that domain without a second request.
   */
  protected readonly step = signal(0);
  /**
   * The inner computed passes on a change only if the saved domain itself differs. Without it, any
   * new value of the club would overwrite what the person is typing.
   */
  protected readonly enteredDomain = linkedSignal(computed(() => this.club().sitesData?.setup?.domain ?? ''));

  /**
   * The button is disabled while this task runs, so a second click can't skip a step. If the
   * request fails, the step stays the same.
   */
  protected readonly continue = new Task(async () => {
    const isFirstStep = this.step() === 0;
    if (isFirstStep) {
      const isSaved = await this.requestDomain();
      if (!isSaved) return;
    }
    this.step.update((step) => step + 1);
  });

  /** Asks our team to prepare the website for the club's domain, and saves the domain. Returns false if this fails. */
  private async requestDomain(): Promise<boolean> {
    const { club, title, sitesData } = this.club();
    const domain = this.getPlainDomain();
    const isAlreadyRequested = domain === sitesData?.setup?.domain;
    if (isAlreadyRequested) return true;

    // Send the request first. If it fails, the domain isn't saved, and the person can try again.
    await this.feedback.send(`Website of ${title}`, `${club}: please get the site ready for ${domain}`);
    return this.settings.saveDomain(domain);
  }

  /** Returns the plain domain, such as "myclub.org" for "https://www.myclub.org/home". Empty if it isn't valid. */
  protected getPlainDomain(): string {
    const enteredAddress = this.enteredDomain().trim().toLowerCase();
    const withoutPrefix = enteredAddress.replace(/^https?:\/\//, '').replace(/^www\./, '');
    // Keeps the part before the first slash. A port or a query directly after the domain stays in
    // it and fails the check below, so "myclub.org:8080" gives an empty string.
    const [domain = ''] = withoutPrefix.split('/');
    // Needs at least one dot and an ending of two or more letters: "myclub" fails and
    // "shop.myclub.org" passes. Letters with accents are refused.
    const isValidDomain = /^([a-z0-9-]+\.)+[a-z]{2,}$/.test(domain);
    return isValidDomain ? domain : '';
  }

  protected async notify(): Promise<void> {
    const { club, title } = this.club();
    const subject = `Website of ${title}`;
    // The step doesn't wait for this message, unlike the request in requestDomain, which must
    // succeed before the domain is saved. The input of the first step is still in enteredDomain,
    // so the domain can be read from it again.
    this.feedback.sendFeedback(subject, `${club}: the nameservers of ${this.getPlainDomain()} are changed`);
    void this.alerts.showMessage('website.launch.thanks', 'website.launch.thanksMore');
    await this.close();
  }
}
