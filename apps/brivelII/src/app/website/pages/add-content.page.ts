import { Component, computed, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { PageLayout } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { BlockKindsComponent } from '../components/block-kinds.component';
import { type BlockType, blockTypes } from '../data/blocks';

/** Lets the person choose which type of block to add to a page. */
@Component({
  selector: 'app-add-content-popover',
  imports: [ionic, BlockKindsComponent, TranslatePipe],
  template: `
    <ion-content [scrollY]="false">
      <h1 class="head">{{ 'website.editor.add' | translate }}</h1>
      <app-block-kinds [kinds]="blockKinds()" (chosen)="close({ contentType: $event })" />
    </ion-content>
  `,
  styles: `
    ion-content {
      --background: var(--card);
    }
    app-block-kinds {
      margin: 0;
    }
    h1 {
      font: var(--kit-title);
    }
    :host-context(html.wide) h1 {
      position: absolute;
      clip-path: inset(50%);
    }
  `,
})
export class AddContentPopoverComponent extends ModalScreen<{ contentType: BlockType | 'TAGS' }> {
  readonly layout = input.required<PageLayout['layout']>();
  /** True if the club has a chatbot. */
  readonly hasBot = input(false);

  /**
   * The types of blocks to choose from. Articles always show their tags, so only information pages offer them as a
   * block.
   */
  protected readonly blockKinds = computed((): (BlockType | 'TAGS')[] => {
    const kinds = blockTypes.filter((type) => type !== 'FAQs' || this.hasBot());
    const isInformationPage = this.layout() === 'Information';
    return isInformationPage ? [...kinds, 'TAGS'] : kinds;
  });
}
