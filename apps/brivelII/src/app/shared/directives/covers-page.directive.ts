import { booleanAttribute, computed, Directive, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { closeOnBack } from '../data/close-on-back';

/**
 * For what stands beside a list, and covers it where there is no room for both: the way back closes it then,
 * before it leaves the page.
 */
@Directive({ selector: '[appCoversPage]' })
export class CoversPageDirective {
  readonly appCoversPage = input.required<boolean>();
  /** That takes more room than a list. */
  readonly besideTable = input(false, { transform: booleanAttribute });
  readonly turnedBack = output();

  constructor() {
    const resolution = inject(ResolutionService);
    const isLarge = toSignal(resolution.isLarge, { requireSync: true });
    const isCramped = toSignal(resolution.isCramped, { requireSync: true });
    const covers = computed(() => this.appCoversPage() && (this.besideTable() ? isCramped() : !isLarge()));
    closeOnBack(covers, () => this.turnedBack.emit());
  }
}
