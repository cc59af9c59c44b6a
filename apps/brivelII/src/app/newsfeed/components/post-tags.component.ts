/*
 * Shows a chip with the number of tags, and opens the list of them as a modal. For a missing or
 * empty list the condition in the template is falsy, so no button is rendered.
 */
import { Component, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { shownTags } from '@app/vimbly/vimbly.screens';
import type { ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows how many people are tagged in a post or photo. A tap lists them. */
@Component({
  selector: 'app-post-tags',
  imports: [ionic, TranslatePipe],
  template: `
    @if (tags()?.length; as count) {
      <button
        type="button"
        class="chip"
        [attr.aria-label]="'home.newsfeed.tagged' | translate: { count }"
        (click)="openTags($event)"
      >
        <ion-icon name="pricetag-outline" aria-hidden="true" />{{ count }}
      </button>
    }
  `,
  styles: `
    :host {
      display: contents;
    }
  `,
})
export class PostTagsComponent {
  private readonly modals = inject(ModalService);

  readonly tags = input<readonly ResourceTag[]>();

  protected async openTags(event: Event): Promise<void> {
    // Keeps the tap from also reaching click handlers on the elements around the chip, such as a
    // card that opens the post.
    event.stopPropagation();
    await this.modals.open(shownTags, { tags: this.tags() ?? [] }, { openedBy: event });
  }
}
