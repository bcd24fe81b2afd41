import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { listOf } from '../../../shared/looseJson.ts';
import { ReservedFile } from '../files/reservedFile.ts';
import type { AgentConversations } from './agentConversations.ts';

export const UNSTORED_MESSAGES_FILE = 'unstored-messages.json';

type Message = Parameters<AgentConversations['addAgentMessage']>;

interface UnstoredMessagesNeeds {
  userData: string;
  conversations: AgentConversations;
  logger: Logger;
}

/**
 * Questions and answers that the database did not take. The window sends them until they are stored. Should the
 * application end before, its next start stores them, in the conversation that they belong to.
 */
export class UnstoredMessages {
  readonly #conversations: AgentConversations;
  readonly #file: ReservedFile;
  /** With the identity of its conversation: another database gives the number to another one. */
  readonly #messages = new Map<string, [conversation: string, ...Message]>();

  constructor({ userData, conversations, logger }: UnstoredMessagesNeeds) {
    this.#conversations = conversations;
    this.#file = new ReservedFile(join(userData, UNSTORED_MESSAGES_FILE), logger);
  }

  add(...message: Message): ReturnType<AgentConversations['addAgentMessage']> {
    const key = JSON.stringify(message.slice(0, 3));
    try {
      const added = this.#conversations.addAgentMessage(...message);
      if (this.#messages.delete(key)) this.#write();
      return added;
    } catch (failure) {
      const conversation = attempt(() => this.#conversations.identityOf(message[0]), null);
      if (conversation) {
        this.#messages.set(key, [conversation, ...message]);
        this.#write();
      }
      throw failure;
    }
  }

  /** To be called before a window could show the conversations without them. */
  restore(): void {
    const left = this.#file.read();
    for (const entry of left) {
      const [conversation, , ...message] = listOf(entry) as [string, ...Message];
      const id = this.#conversations.findByIdentity(conversation);
      if (id === null) this.#messages.set(JSON.stringify(entry), [conversation, 0, ...message]);
      else attempt(() => this.add(id, ...message), null);
    }
    if (left.length > 0) this.#write();
  }

  async reserve(): Promise<void> {
    if (!(await this.#file.isReserved())) this.#write();
  }

  #write(): void {
    this.#file.write([...this.#messages.values()]);
  }
}
