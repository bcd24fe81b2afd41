import { type DragEvent, useEffect, useRef, useState } from 'react';
import type { FolderItem, NoteListItem } from '../../../shared/bridge/noteRecords.ts';
import { takesNotes } from '../folderNames.ts';
import {
  type ContainerKey,
  containerKeyOf,
  containerOf,
  type NoteContainer,
} from '../store/containerKeys.ts';

type DraggedNote = Pick<NoteListItem, 'id' | 'title' | 'folder_id' | 'space_id'>;

/** A folder, or without one the root of a space. */
export interface DropTarget extends NoteContainer {
  folder?: Pick<FolderItem, 'name' | 'is_default'>;
}

interface NoteDragOptions {
  onMoveToTarget(noteId: number, target: NoteContainer): unknown;
  /** The pointer has rested on a target. */
  onHoverTarget(key: ContainerKey): void;
}

export const NOTE_DRAG_TYPE = 'application/x-note-id';
const HOVER_EXPAND_DELAY_MS = 500;
const SUCCESS_MS = 800;
const LABEL_LENGTH = 24;

export function acceptsNote(target: DropTarget, note: DraggedNote | null): note is DraggedNote {
  if (!note || containerKeyOf(target) === containerKeyOf(containerOf(note))) return false;
  return target.spaceId !== note.space_id || !target.folder || takesNotes(target.folder);
}

/** The browser takes its picture at once, so it need not stay. */
function showDragLabel(transfer: DataTransfer, title: string): void {
  const label = document.createElement('div');
  label.className = 'kit-surface pointer-events-none fixed -top-96 whitespace-nowrap px-2.5 py-1.5';
  label.textContent = title.length > LABEL_LENGTH ? `${title.slice(0, LABEL_LENGTH)}…` : title;
  document.body.append(label);
  transfer.setDragImage(label, 0, 0);
  requestAnimationFrame(() => label.remove());
}

export function useNoteDragAndDrop({ onMoveToTarget, onHoverTarget }: NoteDragOptions) {
  const [dragged, setDragged] = useState<DraggedNote | null>(null);
  const [dragOverKey, setDragOverKey] = useState<ContainerKey | null>(null);
  const [dropSuccessKey, setDropSuccessKey] = useState<ContainerKey | null>(null);
  /** Enters less leaves, so that the pointer may cross what lies within a target. */
  const depths = useRef(new Map<ContainerKey, number>());

  useEffect(() => {
    const timer = dragOverKey && setTimeout(onHoverTarget, HOVER_EXPAND_DELAY_MS, dragOverKey);
    return () => clearTimeout(timer ?? undefined);
  }, [dragOverKey, onHoverTarget]);

  useEffect(() => {
    const timer = dropSuccessKey && setTimeout(setDropSuccessKey, SUCCESS_MS, null);
    return () => clearTimeout(timer ?? undefined);
  }, [dropSuccessKey]);

  function endDrag(): void {
    depths.current.clear();
    setDragged(null);
    setDragOverKey(null);
  }

  function cross(key: ContainerKey, step: 1 | -1): void {
    const depth = Math.max(0, (depths.current.get(key) ?? 0) + step);
    depths.current.set(key, depth);
    if (step === 1) setDragOverKey(key);
    else if (depth === 0) setDragOverKey((over) => (over === key ? null : over));
  }

  const noteDragHandlers = (note: DraggedNote) => ({
    draggable: true,
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.effectAllowed = 'copyMove';
      dataTransfer.setData(NOTE_DRAG_TYPE, String(note.id));
      showDragLabel(dataTransfer, note.title);
      setDragged(note);
    },
    onDragEnd: endDrag,
  });

  function dropTargetHandlers(target: DropTarget) {
    if (!acceptsNote(target, dragged)) return {};
    const key = containerKeyOf(target);
    return {
      onDragOver(event: DragEvent) {
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
      },
      onDragEnter(event: DragEvent) {
        event.preventDefault();
        cross(key, 1);
      },
      onDragLeave: () => cross(key, -1),
      onDrop(event: DragEvent) {
        event.preventDefault();
        if (event.dataTransfer.getData(NOTE_DRAG_TYPE) !== String(dragged.id)) return;
        endDrag();
        setDropSuccessKey(key);
        onMoveToTarget(dragged.id, { spaceId: target.spaceId, folderId: target.folderId });
      },
    };
  }

  const dragState = { draggingNoteId: dragged?.id ?? null, dragOverKey, dropSuccessKey };
  return { dragState, noteDragHandlers, dropTargetHandlers };
}
