/** Uploads files and shows their previews. */
import { deep } from "../../../lib/index";
import { elementFrom, Markup } from "../../markup";
import { forCaller } from "../../selection";
import { initUpload } from "../../upload";
import type { Field } from "./field";

/**
 * Draws a preview when an upload is about to start and swaps it for the final one when the reply
 * arrives, matching the two by `processId`. Both handlers are put on the parameter's own `upload`
 * object before `initUpload` receives it. The parameter gets a new value only if `previewPath`
 * leads to a non-empty path in the reply.
 */
export function bindFiles({ parameter, block }: Field): void {
  const { upload, previewTemplate, previewPath, onLive } = parameter;
  const area = block[0].querySelector(".addImage");
  if (!upload || !area) return;
  const previews = block[0].querySelector(".imagesContainer");
  onLive?.(forCaller(block[0].querySelectorAll(".imageContainer")), parameter);
  const draw = (record: object) => elementFrom(new Markup(previewTemplate!(record)));

  upload.el = forCaller(area) as Element;
  upload.beforeUpload = (file, processId) => {
    if (previewTemplate) previews?.append(draw({ file, processId }));
  };
  upload.onUpload = (reply, processId) => {
    const path: unknown = previewPath && deep(reply, previewPath);
    if (previewTemplate) {
      const preview = draw({ src: path, processId, options: upload });
      // The template has to write `processId` as an attribute for this lookup. If no such element
      // is found, the new preview is appended instead.
      const first = previews?.querySelector(`[processId="${processId}"]`);
      if (first) first.replaceWith(preview);
      else previews?.append(preview);
      onLive?.(forCaller(preview), parameter);
    }
    if (path) parameter.set(path); // without an argument, `set` would restore the default value
    upload._onUpload?.(reply);
  };
  initUpload(upload);
}
