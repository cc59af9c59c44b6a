import {
  booleanAttribute,
  computed,
  Directive,
  effect,
  ElementRef,
  inject,
  input,
  output,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';

/**
 * For what stands beside a list, and covers it where there is no room for both: the browser's way back closes it then,
 * before it leaves the page.
 */
@Directive({ selector: '[appCoversPage]' })
export class CoversPageDirective {
  readonly appCoversPage = input.required<boolean>();
  /** That takes more room than a list. */
  readonly besideTable = input(false, { transform: booleanAttribute });
  readonly turnedBack = output();

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const resolution = inject(ResolutionService);
    const isLarge = toSignal(resolution.isLarge, { requireSync: true });
    const isCramped = toSignal(resolution.isCramped, { requireSync: true });
    const covers = computed(() => this.appCoversPage() && (this.besideTable() ? isCramped() : !isLarge()));
    Object.assign(host, { close: () => this.turnedBack.emit() });
    let before = false;
    effect(() => {
      if (covers() === before) return;
      before = covers();
      host.dispatchEvent(new CustomEvent(before ? 'pageCovered' : 'pageUncovered', { bubbles: true }));
    });
  }
}
