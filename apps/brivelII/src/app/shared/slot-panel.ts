import { inject, type Signal, signal, type Type } from '@angular/core';
import { AREA_SLOTS, type AreaSlots, type Panel } from '@app/area-slots';
import { lazySignal } from './data/lazy-signal';

/** Loads the component that another area shows in a slot. The signal is undefined until then, or if no area fills it. */
export function slotPanel(
  findPanel: (slots: AreaSlots) => Panel | undefined,
): Signal<Type<unknown> | undefined> {
  const [panel] = inject(AREA_SLOTS).flatMap((slots) => findPanel(slots) ?? []);
  return panel ? lazySignal(panel) : signal(undefined).asReadonly();
}
