#include "engine/project/dataops/copying/companion_files.h"

#include "common/files/files.h"
#include "engine/project/daf/daf_transfer.h"
#include "engine/project/dataops/copying/range_copy.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"

void LeaveSecondCopyToSource(CProject& copy, const CProject& source)
{
    if (copy.settings.secondCopy.enabled && IsSamePath(GetAdditionalSaveName(copy), GetAdditionalSaveName(source)))
        copy.settings.secondCopy = {};
}

bool CopyCompanionFiles(const CProject& source, CProject& copy)
{
    const RangeCopy zero{
        .sourceFile = GetDerivedFileName(source), .targetFile = GetDerivedFileName(copy), .flags = CopyFlag::Quiet};
    return (GetFileSize64(zero.sourceFile) <= 0 || CopyDataRange(source, copy, zero) == CopyResult::Copied) &&
           CopyDAFs(source, copy);
}
