// A scan of any size: its pictures stand behind the page, which has the text that a scanner recognised.
import { pdf } from '../host/common/testDocuments.ts';

const page = pdf(['甲方应当在验收合格后三十日内向乙方付清全部货款。']);

export const createScan = (pictureBytes: number): Buffer =>
  Buffer.concat([page, Buffer.alloc(pictureBytes), page.subarray(page.indexOf('startxref'))]);
