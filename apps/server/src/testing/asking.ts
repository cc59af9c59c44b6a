import type { Method, Reply, Request } from '@common/wire/wire';
import { RequestDispatcher } from '../request-dispatcher';
import type { World } from '../world';

/** Sends requests as the demo’s people. If the server refuses one, the error has the same message. */
export function requestSender(world: World) {
  const dispatcher = new RequestDispatcher(world);
  return async <M extends Method>(
    name: string,
    method: M,
    fields: Request<M>,
    { club = 'saltmarsh', waited = 0 } = {},
  ): Promise<Reply<M>> => {
    const envelope = { method, club, metadata: { uuid: crypto.randomUUID(), waited } };
    const { userAccountId: userId } = world.personNamed(name);
    const text = await dispatcher.answer({ ...(fields as object), ...envelope }, { userId });
    const { responseType, responseData, responseMessage } = JSON.parse(text ?? '');
    if (responseType === 'error') throw new Error(responseMessage);
    return responseData;
  };
}
