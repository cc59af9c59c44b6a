/*
 * Renders an email's markup inside a sandboxed frame and lets the person decide what happens next.
 * The opener passes the subject, the markup and two flags that decide which buttons the footer
 * offers. A tap on a button closes the sheet with 'send' or 'test'. This page sends nothing
 * itself, so the opener has to act on that result.
 */
import { Component, computed, input } from '@angular/core';
import { hasBlockedImages } from '@app/platform/data/urls';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { parseHtml } from '@app/shared/data/pasted-html';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows an email as its recipients will see it. */
@Component({
  selector: 'app-mail-preview',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'sendNotifications.previewEmail' | translate" />
    <ion-content>
      <h2>{{ subject() }}</h2>
      @if (hasHiddenPictures()) {
        <p class="soft">{{ 'richText.hiddenPictures' | translate }}</p>
      }
      <iframe class="card" sandbox="" [title]="subject()" [srcdoc]="emailDocument() | safe: 'frame'"></iframe>
    </ion-content>
    @if (showSend() || showTest()) {
      <ion-footer>
        <ion-toolbar>
          <p>{{ sendMessage() }}</p>
          <div class="buttons">
            @if (showTest()) {
              <ion-button fill="outline" (click)="close('test')">{{
                'sendNotifications.sendTest' | translate
              }}</ion-button>
            }
            @if (showSend()) {
              <ion-button (click)="close('send')">{{ 'sendNotifications.sendMail' | translate }}</ion-button>
            }
          </div>
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    h2 {
      font: var(--text-name);
    }
    iframe {
      box-sizing: border-box;
      inline-size: 100%;
      block-size: calc(100% - 56px);
      min-block-size: 320px;
      padding: 0;
      border: 0;
    }
    .buttons {
      display: grid;
      grid-auto-flow: column;
      grid-auto-columns: 1fr;
      gap: var(--space-2);
      margin-block-start: var(--space-2);
    }
  `,
})
export class MailPreviewPage extends ModalScreen<'send' | 'test'> {
  readonly subject = input.required<string>();
  /**
   * Read twice: as the content of the frame, and by the search for blocked pictures.
   */
  readonly html = input.required<string>();
  /**
   * The footer appears if this flag or showTest is true. With neither, the sheet is a plain
   * preview without a result to choose.
   */
  readonly showSend = input<boolean>();
  readonly showTest = input<boolean>();
  /** The text that says who will get the email. */
  readonly sendMessage = input<string>();

  /**
   * The empty sandbox attribute gives the frame an opaque origin, so this page can't look for
   * pictures inside it. The same markup is therefore parsed a second time here, and the hint above
   * the frame appears if hasBlockedImages reports one.
   */
  protected readonly hasHiddenPictures = computed(() =>
    hasBlockedImages(parseHtml(this.html()).querySelectorAll('img')),
  );

  /** The email with a simple font, as mail programs show it. */
  protected readonly emailDocument = computed(
    () =>
      `<style>body { margin: 16px; font: 16px/1.45 system-ui, sans-serif; overflow-wrap: anywhere } img { max-width: 100% }</style>${this.html()}`,
  );
}
