/*
 * Fills a modal below its header with a single frame. The content area has no padding and doesn't
 * scroll, so the embedded page uses the whole space and scrolls by itself.
 */
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '../modal.service';
import { SafePipe } from '../pipes/safe.pipe';

/** Shows a page of another website. Its host must be listed in `external-hosts.ts`. */
@Component({
  selector: 'app-iframe-modal',
  imports: [ionic, ModalHeadComponent, SafePipe],
  template: `
    <app-modal-head [title]="title()" />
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
  /**
   * Serves twice: as the modal's heading and as the frame's accessible name.
   */
  readonly title = input.required<string>();
  /**
   * Goes through the `safe` pipe as a resource URL, because Angular refuses a plain string as a
   * frame's bound `src`.
   */
  readonly url = input.required<string>();
}
