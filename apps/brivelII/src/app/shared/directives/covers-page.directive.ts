import { booleanAttribute, computed, Directive, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { closeOnBack } from '../data/close-on-back';

/**
 * Marks the details that open beside a list. On a small screen, they cover the list, and the device's back button
 * closes them instead of leaving the page.
 */
@Directive({ selector: '[appCoversPage]' })
export class CoversPageDirective {
  readonly appCoversPage = input.required<boolean>();
  /** True if there is a table in place of a list. A table needs more room, so the details cover it on more screens. */
  readonly besideTable = input(false, { transform: booleanAttribute });
  readonly backPressed = output();

  constructor() {
    const resolution = inject(ResolutionService);
    const isLarge = toSignal(resolution.isLarge, { requireSync: true });
    const isTooNarrowForTable = toSignal(resolution.isTooNarrowForTables, { requireSync: true });
    const coversList = computed(() => {
      const hasNoRoomBesideList = this.besideTable() ? isTooNarrowForTable() : !isLarge();
      return this.appCoversPage() && hasNoRoomBesideList;
    });
    closeOnBack(coversList, () => this.backPressed.emit());
  }
}
