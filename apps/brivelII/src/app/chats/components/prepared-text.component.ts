import { Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { LinkTextPipe } from '@app/shared/pipes/link-text.pipe';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';

/** Markup that is sent with the typed text, such as a GIF or the cards of a prepared answer. */
@Component({
  selector: 'app-prepared-text',
  imports: [ionic, LinkTextPipe, SafePipe, TranslatePipe],
  template: `
    @if (text().startsWith('<!--')) {
      <span>{{ 'attach.botAnswer' | translate }}</span>
    } @else {
      <span [innerHTML]="text() | linkText: 'andFormat' | safe: 'message'"></span>
    }
    <button type="button" [attr.aria-label]="'chatView.clearPrepared' | translate" (click)="cleared.emit()">
      <ion-icon name="close-outline" />
    </button>
  `,
  styles: `
    :host {
      display: flex;
      align-items: start;
      justify-content: space-between;
      margin-block-end: var(--space-2);
      padding: var(--space-2) 0 var(--space-2) var(--space-4);
      border-radius: var(--radius-control);
      background: var(--page);
    }
    button {
      flex: none;
      display: grid;
      place-items: center;
      inline-size: var(--touch);
      block-size: var(--touch);
      border-radius: 50%;
    }
    :host ::ng-deep img {
      display: block;
      max-block-size: 120px;
      border-radius: var(--radius-control);
    }
  `,
})
export class PreparedTextComponent {
  readonly text = input.required<string>();
  readonly cleared = output();
}
