/*
 * Turns typed text into a video that can be handed back to whoever opened the modal. Each input
 * event replaces the address signal, the parsed result follows from it, and the button stays
 * disabled until parsing yields something. Closing passes on the parsed video, not the raw text.
 */
import { Component, computed, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { parseVideoUrl, type LinkedVideo } from '../data/site-video';

/** Asks for the address of a video on YouTube or Vimeo. */
@Component({
  selector: 'app-site-video-link',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.images.addVideo' | translate" />
    <ion-content>
      <ion-input
        autofocus
        type="url"
        labelPlacement="stacked"
        [label]="'website.images.videoAddress' | translate"
        [helperText]="'website.images.videoHelp' | translate"
        [value]="address()"
        (ionInput)="address.set($event.detail.value ?? '')"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!video()" (click)="close(video())">{{
          'website.images.addVideo' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class SiteVideoLinkComponent extends ModalScreen<LinkedVideo> {
  protected readonly address = signal('');
  /**
   * Parsing runs again whenever the address changes. A falsy result keeps the button disabled, so
   * text that does not parse cannot be submitted through it.
   */
  protected readonly video = computed(() => parseVideoUrl(this.address()));
}
