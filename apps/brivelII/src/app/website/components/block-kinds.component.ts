import { Component, input, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import type { BlockType } from '../data/blocks';

/** Lets the webmaster choose the type of a new block from small drawings. */
@Component({
  selector: 'app-block-kinds',
  imports: [TranslatePipe],
  templateUrl: './block-kinds.component.html',
  styleUrl: './block-kinds.component.css',
})
export class BlockKindsComponent {
  readonly kinds = input.required<readonly (BlockType | 'TAGS')[]>();
  readonly chosen = output<BlockType | 'TAGS'>();
}
