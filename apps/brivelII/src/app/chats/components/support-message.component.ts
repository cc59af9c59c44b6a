import { Component, inject, input } from '@angular/core';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';

/** Tells when the support is available, with a link to the help center. */
@Component({
  selector: 'app-support-message',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    @if (supportMessage(); as message) {
      <p class="card" [innerHTML]="message | safe: 'message'"></p>
      @if (helpCenter()) {
        <ion-button fill="outline" size="small" (click)="openHelpCenter()">
          {{ 'chatView.helpCenter' | translate }}
        </ion-button>
      }
    }
  `,
  styles: `
    :host {
      display: grid;
      justify-items: center;
      gap: var(--space-2);
    }
    :host:has(p) {
      margin-block: var(--space-3);
    }
    p {
      max-inline-size: 420px;
      padding: var(--space-2) var(--space-4);
      text-align: center;
      font: var(--text-small);
    }
  `,
})
export class SupportMessageComponent {
  private readonly browser = inject(SafariViewControllerService);

  /** This text may contain HTML. */
  readonly supportMessage = input('');
  readonly helpCenter = input('');

  protected async openHelpCenter(): Promise<void> {
    if (/^https?:\/\//.test(this.helpCenter())) {
      await this.browser.openUrl(this.helpCenter());
    }
  }
}
