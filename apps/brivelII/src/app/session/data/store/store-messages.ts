import type { StoreWorker } from './store-worker';

export type Operation = keyof StoreWorker;
export type Needs<M extends Operation> = Parameters<StoreWorker[M]>[0];
export type Answer<M extends Operation> = Awaited<ReturnType<StoreWorker[M]>>;

export interface StoreRequest {
  method: Operation;
  uuid: string;
  needs: unknown;
}

export interface StoreReply {
  method: Operation;
  uuid: string;
  /** Empty when it failed. */
  ret: unknown;
}

export async function answer(store: StoreWorker, { method, uuid, needs }: StoreRequest): Promise<StoreReply> {
  let ret: unknown;
  try {
    ret = await (store[method] as (needs: unknown) => unknown)(needs);
  } catch (error) {
    console.error('Worker failed with', method, error);
  }
  return { method, uuid, ret };
}
