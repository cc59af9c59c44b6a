import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { ModalScreen } from '../modal.service';
import { SafePipe } from '../pipes/safe.pipe';

/** A page of another site. Its host has to stand in `outside-hosts.ts`. */
@Component({
  selector: 'app-iframe-modal',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ title() }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="close()">
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content [scrollY]="false">
      <iframe [src]="url() | safe: 'resourceUrl'" [title]="title()"></iframe>
    </ion-content>
  `,
  styles: `
    ion-content {
      --padding-start: 0;
      --padding-end: 0;
      --padding-top: 0;
      --padding-bottom: 0;
    }
    iframe {
      display: block;
      inline-size: 100%;
      block-size: 100%;
      border: 0;
    }
  `,
})
export class IframeModalComponent extends ModalScreen<void> {
  readonly title = input.required<string>();
  readonly url = input.required<string>();

  constructor() {
    super();
  }
}
