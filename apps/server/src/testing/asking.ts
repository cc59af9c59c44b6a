import type { Method, Reply, Request } from '@common/wire/wire';
import { RequestDispatcher } from '../request-dispatcher';
import type { World } from '../world';

/**
 * Creates a function that sends a request as one of the demo’s people, and returns the reply. If the server refuses the
 * request, the function throws an error with the server’s message.
 */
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
    const answer = await dispatcher.answer({ ...(fields as object), ...envelope }, { userId });
    const { responseType, responseData, responseMessage } = JSON.parse(answer ?? '');
    if (responseType === 'error') throw new Error(responseMessage);
    return responseData;
  };
}
