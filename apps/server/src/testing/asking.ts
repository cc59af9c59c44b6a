import type { Method, Reply, Request } from '@common/wire/wire';
import { Answering } from '../answering';
import type { World } from '../world';

/** Sends requests as the demo’s people. If the server refuses one, the error has the same message. */
export function asking(world: World) {
  const answering = new Answering(world);
  return async <M extends Method>(
    name: string,
    method: M,
    fields: Request<M>,
    { club = 'saltmarsh', waited = 0 } = {},
  ): Promise<Reply<M>> => {
    const envelope = { method, club, metadata: { uuid: crypto.randomUUID(), waited } };
    const { userAccountId: userId } = world.personNamed(name);
    const text = await answering.answer({ ...(fields as object), ...envelope }, { userId });
    const { responseType, responseData, responseMessage } = JSON.parse(text ?? '');
    if (responseType === 'error') throw new Error(responseMessage);
    return responseData;
  };
}
