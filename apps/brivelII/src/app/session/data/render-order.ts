import { type RenderTarget, parseRenderTarget } from '@common/render-target';
import { BehaviorSubject } from 'rxjs';

/** What the sites server wants drawn, and for whom. */
export interface RenderOrder extends RenderTarget {
  club: string;
  /** In whose name. */
  userAccountId: number;
  /** Stands for this one order; it proves everything that is asked and sent for it. */
  run: string;
}

export const renderPath = '/app/website/render';

/** "#page=about&np=true&club=saltmarsh&uaId=7&run=…" */
export function readRenderOrder({ pathname, hash }: Pick<Location, 'pathname' | 'hash'>) {
  const query = new URLSearchParams(hash.slice(1));
  const [club, run, userAccountId] = [query.get('club'), query.get('run'), Number(query.get('uaId'))];
  if (pathname !== renderPath || !club || !run || !userAccountId) return undefined;
  const order: RenderOrder = { club, run, userAccountId, ...parseRenderTarget(query) };
  return order;
}

/** The order that came with the address; a page that was opened ahead gets it later. */
export const renderOrder = new BehaviorSubject<RenderOrder | undefined>(undefined);

/** The address gives it away at once, before the history, a log or another service can note it. */
function take(event?: Event): void {
  const order = readRenderOrder(location);
  if (!order) return;
  event?.stopImmediatePropagation();
  history.replaceState(history.state, '', location.pathname + location.search);
  renderOrder.next(order);
}

take();
if (location.pathname === renderPath) {
  addEventListener('popstate', take);
}
