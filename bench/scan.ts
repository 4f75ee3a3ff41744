// Creates a PDF that stands in for a scanned document. It has one page with text. Zero bytes make the file as large as
// the pictures of a scan would.
import { pdf } from '../host/common/testDocuments.ts';

const onePagePdf = pdf(['甲方应当在验收合格后三十日内向乙方付清全部货款。']);

export const createScan = (pictureBytes: number): Buffer =>
  Buffer.concat([
    onePagePdf,
    Buffer.alloc(pictureBytes),
    onePagePdf.subarray(onePagePdf.indexOf('startxref')),
  ]);
