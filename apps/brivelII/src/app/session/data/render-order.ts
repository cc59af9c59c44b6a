import { type RenderTarget, parseRenderTarget } from '@common/render-target';
import { BehaviorSubject } from 'rxjs';

/** An order from the websites' server to render a page of a club's website. */
export interface RenderOrder extends RenderTarget {
  club: string;
  /** The member in whose name the page is rendered. */
  userAccountId: number;
  /** The id of this order. It is also the credential for all requests that belong to it. */
  run: string;
}

export const renderPath = '/app/website/render';

/** Reads an order from the hash of an address, such as "#page=about&np=true&club=saltmarsh&uaId=7&run=…". */
export function readRenderOrder({ pathname, hash }: Pick<Location, 'pathname' | 'hash'>) {
  const query = new URLSearchParams(hash.slice(1));
  const [club, run, userAccountId] = [query.get('club'), query.get('run'), Number(query.get('uaId'))];
  if (pathname !== renderPath || !club || !run || !userAccountId) return undefined;
  const order: RenderOrder = { club, run, userAccountId, ...parseRenderTarget(query) };
  return order;
}

/** The order from the address. If the page was opened before there was an order, it comes later. */
export const renderOrder = new BehaviorSubject<RenderOrder | undefined>(undefined);

/**
 * Reads the order, and removes it from the address at once, so that its credential doesn't get into the history, a log
 * or another service.
 */
function takeRenderOrder(event?: Event): void {
  const order = readRenderOrder(location);
  if (!order) return;
  event?.stopImmediatePropagation();
  history.replaceState(history.state, '', location.pathname + location.search);
  renderOrder.next(order);
}

takeRenderOrder();
if (location.pathname === renderPath) {
  addEventListener('popstate', takeRenderOrder);
}
