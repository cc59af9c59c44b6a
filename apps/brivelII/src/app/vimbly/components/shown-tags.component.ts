import { Component, input } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import type { ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { ResourceTagComponent } from './resource-tag.component';

/** Lists who and what a photo shows. */
@Component({
  selector: 'app-shown-tags',
  imports: [ResourceTagComponent, TranslatePipe],
  template: `
    <h1>{{ 'mediaTools.shows' | translate }}</h1>
    @for (tag of tags(); track tag) {
      <app-resource-tag [tag]="tag" [fixed]="true" />
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      align-content: start;
      gap: var(--space-2);
      max-block-size: 60vh;
      overflow-y: auto;
      padding: var(--space-4);
    }
    h1 {
      flex-basis: 100%;
      font: var(--kit-title);
    }
  `,
})
export class ShownTagsComponent extends ModalScreen<void> {
  readonly tags = input.required<readonly ResourceTag[]>();
}
