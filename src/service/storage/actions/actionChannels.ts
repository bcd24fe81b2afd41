import { noteActionMembers } from '../../../shared/bridge/notes.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { afterAnswer } from '../afterAnswer.ts';
import type { Actions } from './actions.ts';

export function registerActionChannels(hub: Hub, actions: Actions): void {
  hub.handle(noteActionMembers, {
    getActions: () => actions.getActions(),
    getAction: (_window, id) => actions.getAction(id),
    createAction: (_window, name, description, prompt, icon) => {
      const answer = actions.createAction(name, description, prompt, icon);
      const { action } = answer;
      if (action) afterAnswer(() => hub.push.broadcastToWindows('onActionCreated', action));
      return answer;
    },
    updateAction: (_window, id, updates) => {
      const answer = actions.updateAction(id, updates);
      const { action } = answer;
      if (action) afterAnswer(() => hub.push.broadcastToWindows('onActionUpdated', action));
      return answer;
    },
    deleteAction: (_window, id) => {
      const answer = actions.deleteAction(id);
      if (answer.success) afterAnswer(() => hub.push.broadcastToWindows('onActionDeleted', { id }));
      return answer;
    },
  });
}
