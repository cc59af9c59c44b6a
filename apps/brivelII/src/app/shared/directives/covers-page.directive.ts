import { booleanAttribute, computed, Directive, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { closeOnBack } from '../data/close-on-back';

/**
 * Marks a page that opens beside a list, or on top of it on small screens. In that case, the back button closes this
 * page first.
 */
@Directive({ selector: '[appCoversPage]' })
export class CoversPageDirective {
  readonly appCoversPage = input.required<boolean>();
  /** Whether there is a table beside the page, which needs more room than a list. */
  readonly besideTable = input(false, { transform: booleanAttribute });
  readonly backPressed = output();

  constructor() {
    const resolution = inject(ResolutionService);
    const isLarge = toSignal(resolution.isLarge, { requireSync: true });
    const isCramped = toSignal(resolution.isCramped, { requireSync: true });
    const covers = computed(() => this.appCoversPage() && (this.besideTable() ? isCramped() : !isLarge()));
    closeOnBack(covers, () => this.backPressed.emit());
  }
}
