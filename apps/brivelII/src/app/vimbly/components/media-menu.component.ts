/*
 * Turns a list of choices into menu rows and hands the picked one back as the result of the modal.
 * The two lookup tables supply an icon and a text key for each choice, and `entries` joins them
 * into what the template draws. A click passes the bare choice to `close`, so acting on it is left
 * to whoever opened the menu.
 */
import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { MediaChoice } from '../data/media-item';

/**
 * Typed as a full `Record`, so a new `MediaChoice` doesn't compile until it has an icon here and a
 * text below.
 */
const icons: Record<MediaChoice, string> = {
  create: 'brush-outline',
  editImage: 'create-outline',
  delete: 'trash-outline',
  multiple: 'checkmark-done-outline',
  stabilize: 'layers-outline',
};
const texts: Record<MediaChoice, string> = {
  create: 'createGraphic',
  editImage: 'edit',
  delete: 'delete',
  multiple: 'selectMultiple',
  stabilize: 'stabilize',
};

/** The menu of a picture or video, or of the media library. */
@Component({
  selector: 'app-media-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @for (entry of entries(); track entry.choice) {
        <ion-item
          button
          lines="none"
          [detail]="false"
          [disabled]="disabled()?.includes(entry.choice)"
          (click)="close(entry.choice)"
        >
          <ion-icon
            slot="start"
            aria-hidden="true"
            [name]="entry.icon"
            [color]="entry.choice === 'delete' ? 'danger' : undefined"
          />
          <ion-label [color]="entry.choice === 'delete' ? 'danger' : undefined">
            {{ entry.text | translate }}
          </ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class MediaMenuComponent extends ModalScreen<MediaChoice> {
  /**
   * The rows appear in this order. The template tracks them by choice, so each choice should occur
   * once.
   */
  readonly choices = input.required<readonly MediaChoice[]>();
  /**
   * Choices listed here stay visible but can't be clicked. If it isn't set, every row is enabled.
   */
  readonly disabled = input<readonly MediaChoice[]>();

  protected readonly entries = computed(() =>
    this.choices().map((choice) => ({
      choice,
      icon: icons[choice],
      text: `Vimbly.builder.components.editMedia.${texts[choice]}`,
    })),
  );
}
