/*
 * Passes incoming messages to one store handler and posts its answers.
 */
import { createStoreHandler } from './answering';

const answer = createStoreHandler((message) => postMessage(message));
onmessage = ({ data }) => answer(data);
